import { copyFile, mkdir, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { Browser, Page } from 'playwright-core'
import { openBuiltApp, timeWithLongestBlock } from './built-app.ts'
import { compare, type Measurement, median, timed } from './measure.ts'
import { peakMemoryOf, scratchFolder, untilQuiet } from './real-screens.ts'
import { writeShelf } from './shelf-of-books.ts'

/** Drags the files over the page and drops them. Returns the times from the drop to the first and to the last book. */
async function drop(page: Page, files: string[]) {
  const shown = await page.evaluateHandle<{ times: Promise<{ first: number; last: number }> }>(
    `({ times: new Promise((done) => addEventListener('drop', ({ timeStamp }) => {
      let first
      const look = () => {
        const ms = performance.now() - timeStamp
        if (/Book \\d+/.test(document.body.textContent)) first ??= ms
        if (document.querySelector('[aria-label="${files.length} Books"]')) done({ first, last: ms })
        else requestAnimationFrame(look)
      }
      look()
    }, { capture: true, once: true })) })`,
  )
  const browser = await page.context().newCDPSession(page)
  const data = { items: [], files, dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver'] as const)
    await browser.send('Input.dispatchDragEvent', { type, x: 200, y: 300, data })
  // A person needs a moment before they drop the files
  await page.waitForTimeout(700)
  await browser.send('Input.dispatchDragEvent', { type: 'drop', x: 200, y: 300, data })
  return shown.evaluate(({ times }) => times)
}

/** Measures forty EPUBs of 130 MB that are dropped on an empty library, and then the memory for four times as many. */
export async function* droppedShelf(browser: Browser): AsyncGenerator<Measurement> {
  using folder = scratchFolder()
  const files = await writeShelf(folder.file('books'), 40)
  const firsts: number[] = []
  const blocks: number[] = []
  const peaks: number[] = []

  async function importAll() {
    await using app = await openBuiltApp(browser)
    await app.page.getByText('Welcome to Lectern Voduro').first().waitFor()
    await untilQuiet(app.page)
    let last = 0
    const { longestBlock } = await timeWithLongestBlock(app.page, async () => {
      const times = await drop(app.page, files)
      firsts.push(times.first)
      last = times.last
    })
    blocks.push(longestBlock)
    peaks.push(peakMemoryOf(app.host.pid))
    return last
  }
  async function copyAll() {
    const to = folder.file('copies')
    await mkdir(to)
    const ms = await timed(async () => {
      for (const file of files) await copyFile(file, join(to, basename(file)))
    })
    await rm(to, { recursive: true })
    return ms
  }
  yield compare(
    '40 dropped EPUBs, to copying them',
    25,
    { measured: importAll, yardstick: copyAll },
    { rounds: 3 },
  )
  yield { name: 'the first of them on screen', measured: median(firsts), atMost: 700, unit: 'ms' }
  yield { name: 'the longest block meanwhile', measured: median(blocks), atMost: 100, unit: 'ms' }

  await using app = await openBuiltApp(browser)
  await app.page.getByText('Welcome to Lectern Voduro').first().waitFor()
  const more = await writeShelf(folder.file('more'), 160, files.length)
  await drop(app.page, more)
  const measured = peakMemoryOf(app.host.pid)
  yield { name: "the host's memory for 160", measured, yardstick: median(peaks), atMost: 1.3, unit: 'MB' }
}
