/*
 * Measures the reader on a bare page: opening, page turns, keeping the place, search and memory.
 * The code inside `page.evaluate` runs in the browser and shares the globals `view`, `said` and
 * `readerTools` with `bench/reader-page.ts`. The order matters, because the page turns need the
 * novel that the comparison leaves open, and the memory is measured last with a longer book.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Browser } from 'playwright-core'
import type { Locator } from '#app/lib/publication/locator.ts'
import { openBarePage } from '../test/bare-page.ts'
import { novel } from '../test/books.ts'
import { type Epub, unpackInto } from '../test/epub.ts'
import { compare, median, type Area } from './measure.ts'

/** Returns the private memory of the browser's processes in MB. */
async function memoryOf(browser: Browser): Promise<number> {
  // Private pages belong to one process, so adding them up counts nothing twice. The kernel gives
  // kB, so 512,000 become 500 MB. It needs Linux's `/proc`.
  const session = await browser.newBrowserCDPSession()
  const { processInfo } = await session.send('SystemInfo.getProcessInfo')
  await session.detach()
  const sizes = processInfo.map(({ id }) =>
    Number(/Private_Dirty:\s+(\d+)/.exec(readFileSync(`/proc/${id}/smaps_rollup`, 'utf8'))![1]),
  )
  return sizes.reduce((sum, size) => sum + size, 0) / 1024
}

/** Measures the reader on a bare page, compared to the library that it uses. */
export const reader: Area = async function* () {
  const { host, browser, page, close } = await openBarePage('bench/reader-page.ts')
  // Unpacks a book into the host's data folder. The address must end with a slash, because
  // `openBare` appends paths to it, and `paths` tells it which files exist.
  const place = (name: string, files: Epub) => {
    const path = join(host.data, 'documents', name)
    unpackInto(path, files)
    return { folder: pathToFileURL(path).href + '/', paths: Object.keys(files) }
  }
  const book = place('novel', novel(20, 125))

  // `compare` runs our side last in each round, so our reader still shows the novel afterwards.
  yield compare('from opening a novel to its first page', 1.3, {
    measured: () => page.evaluate(({ folder }) => readerTools.openOurs(folder), book),
    yardstick: () => page.evaluate(({ folder, paths }) => readerTools.openBare(folder, paths), book),
  })

  const turns = await page.evaluate(async () => {
    const times: number[] = []
    for (let turn = 0; turn < 100; turn++) {
      const from = performance.now()
      view.forward()
      await readerTools.painted()
      times.push(performance.now() - from)
      // Waits outside the measured time until the position is reported, so that a turn doesn't
      // overlap with the one before.
      await readerTools.reported()
      await new Promise((done) => setTimeout(done, 50))
    }
    return times
  })
  yield { name: 'a page turn, to the next frame', measured: median(turns), atMost: 50, unit: 'ms' }
  // A twentieth of 100 turns is five, and index 4 is the quickest of these. Four turns may be
  // slower without any effect.
  const slowest = turns.toSorted((a, b) => b - a)[4]!
  yield { name: 'the slowest twentieth of turns', measured: slowest, atMost: 50, unit: 'ms' }

  // Checks that the first word of a page stays visible when the layout changes, changes back, and
  // when the book is reopened.
  const lost = await page.evaluate(async ({ folder }) => {
    const settled = () => new Promise((done) => setTimeout(done, 100))
    /** Waits for the new layout, which may take time on a busy machine. */
    async function comesBack(letter: number) {
      // Gives up after 20 waits of 100 ms, thus after two seconds.
      for (let wait = 0; wait < 20; wait++) {
        await settled()
        if (readerTools.isOnPage(letter)) return true
      }
      return false
    }
    async function reopen(locator: Locator) {
      view.close()
      await view.open(folder, { locator })
      const shown = await readerTools.reported()
      // Waits at least once, then until a chapter is visible, because `firstOnPage` needs a
      // visible page.
      do await settled()
      while (!readerTools.isShown())
      return shown
    }
    const places = await view.publications.getPositions(folder)
    const stage = document.querySelector('main')!
    // Each entry has a name, a change, and the way back to the layout for the next visit.
    const changes: [string, () => void, () => void][] = [
      ['size', () => view.set({ fontScale: 1.6 }), () => view.set({ fontScale: 1.1 })],
      ['line height', () => view.set({ lineHeight: 1.8 }), () => view.set({ lineHeight: 1.4 })],
      ['width', () => (stage.style.right = '35%'), () => (stage.style.right = '0')],
    ]
    // A visit makes three checks, so it can add up to three losses.
    const losses: string[] = []
    // With 500 places, for example, the first visits go to 0, 419 and 338. The three kinds of
    // change take turns.
    for (let visit = 0; visit < 100; visit++) {
      // Spread over the book, and the same in each run
      const locator = places[(visit * 7919) % places.length]!
      // Keeps the position that the reader itself reports. Reopening there must show the same
      // first word, which is determined without the reader.
      const shown = await reopen(locator)
      const first = readerTools.firstOnPage()
      const [name, change, back] = changes[visit % changes.length]!
      for (const act of [change, back]) {
        act()
        if (!(await comesBack(first))) losses.push(`${name} at ${locator.href} ${first}`)
      }
      await reopen(shown)
      if (!(await comesBack(first))) losses.push(`reopened at ${locator.href} ${first}`)
    }
    return losses
  }, book)
  for (const one of lost) console.error(one)
  yield { name: 'first words lost at 100 places', measured: lost.length, atMost: 0, unit: '' }

  const searches = await page.evaluate(async ({ folder }) => {
    await view.open(folder)
    // A user doesn't search a book at the moment in which it opens
    await new Promise((done) => setTimeout(done, 4000))
    const times: number[] = []
    for (const words of ['harbour master carried', 'violinist described']) {
      const from = performance.now()
      const { length } = await view.publications.search(folder, words)
      // A search without hits counts as infinitely slow, so it can't pass by being quick.
      times.push(length ? performance.now() - from : Infinity)
    }
    return times
  }, book)
  yield { name: 'all hits of a search in a novel', measured: Math.max(...searches), atMost: 200, unit: 'ms' }

  const long = place('long', novel(100, 250))
  await page.evaluate(({ folder }) => readerTools.openOurs(folder), long)
  // The first pass may fill caches and is the yardstick. If it ends at 400 MB, the second may end
  // at 520 MB.
  const sizes: number[] = []
  for (let time = 0; time < 2; time++) {
    await page.evaluate(async () => {
      // Jumps close to the end of each chapter and turns on from there, so every pass loads all
      // chapters.
      for (let chapter = 1; chapter <= 100; chapter++) {
        view.set({
          locator: { href: `EPUB/chapter-${chapter}.xhtml`, type: '', locations: { progression: 0.95 } },
        })
        await readerTools.reported()
        for (let turn = 0; turn < 8; turn++) {
          view.forward()
          await readerTools.painted()
        }
        // Forgets the positions of these turns, or the next `reported` would return one of them
        // before the new chapter is there.
        said.length = 0
      }
    })
    // Garbage would hide what is really kept, so it is collected first.
    await page.requestGC()
    await page.waitForTimeout(3000)
    sizes.push(await memoryOf(browser))
  }
  const [yardstick, measured] = sizes as [number, number]
  yield { name: 'memory after 10 MB, the second time', measured, yardstick, atMost: 1.3, unit: 'MB' }
  await close()
}
