import { copyFile, mkdir, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Browser } from 'playwright-core'
import { startHost } from '../test/host-process.ts'
import { ensureBuild } from './built-app.ts'
import { compare, type Measurement, median, timed } from './measure.ts'
import { peakMemoryOf, scratchFolder } from './real-screens.ts'
import { writeShelf } from './shelf-of-books.ts'
import { openUnwatched, type UnwatchedPage } from './unwatched.ts'

type Dropped = { first: number; last: number; longestBlock: number }

/** Opens the built app in the size of a phone, with an empty library. */
async function openEmptyLibrary(browser: Browser) {
  const host = await startHost({ app: await ensureBuild() })
  const page = await openUnwatched(browser, host)
  await page.send('Emulation.setDeviceMetricsOverride', {
    width: 390,
    height: 844,
    deviceScaleFactor: 1,
    mobile: false,
  })
  while (!(await page.evaluate(() => document.body.textContent.includes('Welcome to Lectern Voduro'))))
    await wait(100)
  // The app's start goes on for a moment
  await wait(1500)
  return {
    page,
    host,
    async [Symbol.asyncDispose]() {
      await page.send('Page.close', {})
      await host.end()
      host.removeData()
    },
  }
}

/**
 * Drags the files over the page and drops them. Returns the times from the drop to the first and to the last book, and
 * the longest task of the page's thread meanwhile (0 if none took 50 ms).
 */
async function drop({ evaluate, send }: UnwatchedPage, files: string[]): Promise<Dropped> {
  await evaluate((count) => {
    const dropped = new Promise<Dropped>((done) => {
      let longestBlock = 0
      new PerformanceObserver((list) => {
        for (const { duration } of list.getEntries()) longestBlock = Math.max(longestBlock, duration)
      }).observe({ type: 'longtask' })
      const watch = ({ timeStamp }: Event) => {
        let first: number | undefined
        const look = () => {
          const ms = performance.now() - timeStamp
          if (/Book \d+/.test(document.body.textContent)) first ??= ms
          if (document.querySelector(`[aria-label="${count} Books"]`))
            // The observer hears of a task after it has ended
            setTimeout(() => done({ first: first!, last: ms, longestBlock }), 100)
          else requestAnimationFrame(look)
        }
        look()
      }
      addEventListener('drop', watch, { capture: true, once: true })
    })
    Object.assign(window, { dropped })
  }, files.length)
  const data = { items: [], files, dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver'])
    await send('Input.dispatchDragEvent', { type, x: 200, y: 300, data })
  // A person needs a moment before they drop the files
  await wait(700)
  await send('Input.dispatchDragEvent', { type: 'drop', x: 200, y: 300, data })
  return evaluate(() => (window as unknown as { dropped: Promise<Dropped> }).dropped)
}

/** Measures forty EPUBs of 130 MB that are dropped on an empty library, and then the memory for four times as many. */
export async function* droppedShelf(browser: Browser): AsyncGenerator<Measurement> {
  using folder = scratchFolder()
  const files = await writeShelf(folder.file('books'), 40)
  const firsts: number[] = []
  const blocks: number[] = []
  const peaks: number[] = []

  async function importAll() {
    await using app = await openEmptyLibrary(browser)
    const { first, last, longestBlock } = await drop(app.page, files)
    firsts.push(first)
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

  await using app = await openEmptyLibrary(browser)
  const more = await writeShelf(folder.file('more'), 160, files.length)
  await drop(app.page, more)
  const measured = peakMemoryOf(app.host.pid)
  yield { name: "the host's memory for 160", measured, yardstick: median(peaks), atMost: 1.3, unit: 'MB' }
}
