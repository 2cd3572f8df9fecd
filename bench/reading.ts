/*
 * Measures how long the built app takes from a tap on a book to its page, and how long a page turn
 * takes there. The yardstick is our own reader on a bare page with the same novel, so the ratio
 * shows what the app adds around it. The turns come after the comparison, which leaves the book
 * open in the app.
 */
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { openBarePage } from '../test/bare-page.ts'
import { novel } from '../test/books.ts'
import { packTo, unpackInto } from '../test/epub.ts'
import { openBuiltApp, timeUntilShown } from './built-app.ts'
import { type Area, compare, median } from './measure.ts'
import { button, importByPicker, scratchFolder, timePageTurn } from './real-screens.ts'

/** Returns true once a chapter's frame with text begins to be visible. */
const showsPage = () =>
  [...document.querySelectorAll('iframe')].some((frame) => {
    // A frame that is still to the right of the window or below it doesn't count as shown.
    const { left, top } = frame.getBoundingClientRect()
    return frame.checkVisibility({ visibilityProperty: true }) && left < innerWidth && top < innerHeight
  })

/** Measures the reader in the built app. */
export const reading: Area = async function* ({ browser }) {
  const book = novel(20, 125)
  const bare = await openBarePage('bench/reader-page.ts')
  await bare.page.setViewportSize({ width: 390, height: 844 })
  const unpacked = join(bare.host.data, 'documents', 'novel')
  unpackInto(unpacked, book)
  const openBare = () =>
    bare.page.evaluate((uri) => readerTools.openOurs(uri), `${pathToFileURL(unpacked).href}/`)

  using folder = scratchFolder()
  await packTo(folder.file('novel.epub'), book)
  await using app = await openBuiltApp(browser)
  const { page } = app
  await importByPicker(page, folder.file('novel.epub'))

  // The button's label depends on whether the book was opened before, so both are accepted.
  const read = button(page, /^(Start Reading|Resume)/)
  async function openReal() {
    // From the second call on, the book is still open and must be left first.
    if (page.url().includes('/media/')) await page.goBack()
    // Longer than a closed book stays open in the background
    await page.waitForTimeout(2500)
    return timeUntilShown(page, () => read.click(), showsPage)
  }
  yield compare('from the tap on a book to its page', 2, { measured: openReal, yardstick: openBare })
  await bare.close()

  await page.waitForTimeout(2500)
  const turns: number[] = []
  // The waits go from 20 to 200 ms in steps of 20, so turns meet the storing at different moments.
  for (let turn = 0; turn < 60; turn++) {
    turns.push(await timePageTurn(page))
    // The next page is turned while the position of this one is being stored
    await page.waitForTimeout(20 + (turn % 10) * 20)
  }
  // Proves that the turns had an effect, since only pages 40 to 99 match.
  await page.getByText(/^Page [4-9]\d of/).waitFor()
  yield { name: 'a turn on the real screen, to the frame', measured: median(turns), atMost: 50, unit: 'ms' }
  // A twentieth of 60 turns is three, and index 2 is the quickest of these.
  const slowest = turns.toSorted((a, b) => b - a)[2]!
  yield { name: 'the slowest twentieth of those', measured: slowest, atMost: 50, unit: 'ms' }
}
