import type { Page } from 'playwright-core'
import { filledLibrary } from '../e2e/filled-library.ts'
import { startHost } from '../test/host-process.ts'
import { ensureBuild } from './built-app.ts'
import { compare, median, type Area } from './measure.ts'

const hostWithBooks = async (count: number) => startHost({ data: await filledLibrary(count) })

/** Runs in the page and records when the first tab is visible, because repeated questions would slow it down. */
const watchFirstTab = () => {
  globalThis.firstTab = new Promise((seen) => {
    const look = () => {
      const tab = document.querySelector('[role=tab]')
      if (tab?.checkVisibility({ visibilityProperty: true })) seen(performance.now())
      else requestAnimationFrame(look)
    }
    look()
  })
}
declare global {
  var firstTab: Promise<number>
}

/**
 * Returns the time from opening the address to the first tab, and the longest time that the page was blocked meanwhile.
 */
async function start(page: Page, origin: string) {
  // The last visit has no more work to do then
  await page.goto('about:blank')
  await page.waitForTimeout(500)
  await page.goto(origin)
  return page.evaluate(async () => {
    const usable = await firstTab
    return new Promise<{ usable: number; longest: number }>((done) => {
      let longest = 0
      new PerformanceObserver((list) => {
        for (const { duration } of list.getEntries()) longest = Math.max(longest, duration)
      }).observe({ type: 'longtask', buffered: true })
      // The library is first read after the first tab
      setTimeout(() => done({ usable, longest }), 1500)
    })
  })
}

/** Measures the start of the built app. */
export const startUp: Area = async function* ({ browser }) {
  await ensureBuild()
  const [small, large] = [await hostWithBooks(100), await hostWithBooks(10_000)]
  const context = await browser.newContext({ viewport: { width: 390, height: 844 } })
  await context.addInitScript(watchFirstTab)
  const open = async (host: typeof small) => {
    const visitor = await context.newPage()
    await host.open(visitor)
    return visitor
  }
  const [few, many] = [await open(small), await open(large)]
  const blocks: number[] = []
  const usable = async () => {
    const { usable: ms, longest } = await start(many, large.origin)
    blocks.push(longest)
    return ms
  }
  const one = await compare(
    'the first tab with 10,000 books',
    1.3,
    { measured: usable, yardstick: async () => (await start(few, small.origin)).usable },
    { rounds: 15, warmUp: 2 },
  )
  yield one
  yield { name: 'the same by the clock', measured: one.measured, atMost: 1000, unit: 'ms' }
  yield { name: 'the longest block during the start', measured: median(blocks), atMost: 100, unit: 'ms' }
  await context.close()
  for (const host of [small, large]) {
    await host.end()
    host.removeData()
  }
}
