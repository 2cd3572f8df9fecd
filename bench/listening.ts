import { writeFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { mp3 } from '../test/media.ts'
import { openBuiltApp, timeUntilShown } from './built-app.ts'
import { type Area, median } from './measure.ts'
import { button, importByPicker, scratchFolder } from './real-screens.ts'

type Fiber = {
  flags: number
  stateNode: unknown
  child: Fiber | null
  sibling: Fiber | null
  alternate: Fiber | null
}
declare global {
  /** The audio elements that were started, with their position at that moment. */
  var started: Map<HTMLMediaElement, number>
  var redrawnControls: number
}

export function watchPage() {
  globalThis.started = new Map()
  // oxlint-disable-next-line typescript/unbound-method -- called with its element
  const { play } = HTMLMediaElement.prototype
  HTMLMediaElement.prototype.play = function () {
    started.set(this, this.currentTime)
    return play.call(this)
  }

  // React reports every commit to its developer tools. Unchanged parts are shared with the previous tree
  globalThis.redrawnControls = 0
  function countRedrawn(parent: Fiber) {
    if (parent.child === parent.alternate?.child) return
    for (let fiber = parent.child; fiber; fiber = fiber.sibling) {
      const { stateNode } = fiber
      if (stateNode instanceof Element && stateNode.matches('[role=button], [role=tab], img'))
        redrawnControls++
      countRedrawn(fiber)
    }
  }
  const onCommitFiberRoot = (_: number, root: { current: Fiber }) => countRedrawn(root.current)
  Object.assign(globalThis, {
    __REACT_DEVTOOLS_GLOBAL_HOOK__: { supportsFiber: true, inject: () => 1, onCommitFiberRoot },
  })
}

/** Starts the app on the book's page, and taps Listen. Returns the time until the sound. */
export async function timeToSound(page: Page, address: string) {
  await page.goto(address)
  await page.waitForTimeout(2000)
  return timeUntilShown(
    page,
    () => button(page, /^(Start Listening|Resume)/).click(),
    () => [...started].some(([{ currentTime }, from]) => currentTime > from),
  )
}

/** Measures the player in the built app. */
export const listening: Area = async function* ({ browser }) {
  using folder = scratchFolder()
  await using app = await openBuiltApp(browser)
  const { page, host } = app
  await page.addInitScript(watchPage)
  // Two books of an hour are opened in turn, so that the player never has the one that is opened
  const addresses: string[] = []
  for (const frames of [100_000, 100_001]) {
    writeFileSync(folder.file(`${frames}.mp3`), mp3(Array.from({ length: frames }, () => 32)))
    await importByPicker(page, folder.file(`${frames}.mp3`))
    addresses.push(page.url())
  }
  // The first search for copies of the books notes its rules among the settings, which draws every screen once
  using library = host.openDatabase()
  const rules = library.prepare("select 1 from preferences where name = 'bookLinkMatcherVersion'")
  while (!rules.get()) await page.waitForTimeout(200)
  const times: number[] = []
  for (let round = 0; round < 5; round++) {
    if (round) await page.keyboard.press('Escape')
    times.push(await timeToSound(page, addresses[round % 2]!))
  }
  yield {
    name: 'from the tap on an audiobook to its sound',
    measured: median(times),
    atMost: 400,
    unit: 'ms',
  }

  // Between what is drawn once: the queued transcript 4 seconds after the start, and the stored place after 15
  await page.waitForTimeout(5000)
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable')
  async function readClocks() {
    const { metrics } = await session.send('Performance.getMetrics')
    const seconds = (name: string) => metrics.find((metric) => metric.name === name)!.value
    return { now: seconds('Timestamp'), busy: seconds('TaskDuration') }
  }
  await page.evaluate(() => (globalThis.redrawnControls = 0))
  const before = await readClocks()
  await page.waitForTimeout(8000)
  const after = await readClocks()
  const measured = ((after.busy - before.busy) / (after.now - before.now)) * 100
  yield { name: 'the script thread under the full player', measured, atMost: 5, unit: '%' }
  const redrawn = await page.evaluate(() => redrawnControls)
  yield { name: 'buttons and pictures that its ticks draw', measured: redrawn, atMost: 0, unit: '' }
}
