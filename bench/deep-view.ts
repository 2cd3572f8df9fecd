import { epub, packTo } from '../test/epub.ts'
import { openBuiltApp } from './built-app.ts'
import { type Area, median } from './measure.ts'
import { button, importByPicker, scratchFolder, timePageTurn } from './real-screens.ts'

const SYLLABLES = ['or', 'van', 'tes', 'mil', 'dra', 'quen', 'bel', 'ash', 'ric', 'lo']
/** Returns one of a thousand names, the first ones much more often than the others. */
function nameFor(number: number): string {
  const index = Math.floor(((number * 0.618034) % 1) ** 4 * 1000)
  const name = [1, 10, 100].map((place) => SYLLABLES[Math.floor(index / place) % 10]).join('')
  return name[0]!.toUpperCase() + name.slice(1)
}
/** Returns fifty words, including two names. */
const paragraph = (number: number) =>
  `<p>“The tide will turn before the bells ring,” said ${nameFor(number)}, who had carried the brass compass all winter.
  Nobody answered, and the boats lay on their sides in the mud until evening brought the water back. It was much the
  same in ${nameFor(number + 7)}by, where the lamps went out early.</p>`

const novelOf200000Words = () =>
  epub({
    title: 'A Crowded Harbour',
    pages: Array.from({ length: 40 }, (_, chapter) => ({
      name: `chapter-${chapter + 1}`,
      title: `Chapter ${chapter + 1}`,
      body: Array.from({ length: 100 }, (_unused, index) => paragraph(chapter * 100 + index)).join('\n'),
    })),
  })

/** Measures indexing from the reader's sheet while pages are turned. The tagger isn't loaded yet. */
export const deepView: Area = async function* ({ browser }) {
  using folder = scratchFolder()
  await packTo(folder.file('novel.epub'), novelOf200000Words())
  for (const turning of [false, true]) {
    await using app = await openBuiltApp(browser)
    const { page } = app
    await importByPicker(page, folder.file('novel.epub'))
    const openDeepView = async () => {
      await button(page, 'Search in book').click()
      await button(page, 'Open Deep View').click()
    }
    const names = page.getByText(/^\d{3,} names in this book$/)
    await button(page, 'Start Reading').click()
    await openDeepView()
    await button(page, 'Start indexing for Deep View').click()
    const from = performance.now()
    if (!turning) {
      await names.waitFor({ timeout: 60_000 })
      const measured = (performance.now() - from) / 1000
      yield { name: 'a novel of 200,000 words indexed', measured, atMost: 10, unit: 's' }
      continue
    }

    await button(page, 'Close Deep View').click()
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    // The app has this lock while it indexes
    const isIndexing = () =>
      page.evaluate(async () => (await navigator.locks.query()).held?.some(({ name }) => name === 'indexing'))
    const turns: number[] = []
    while (await isIndexing()) {
      turns.push(await timePageTurn(page))
      await page.waitForTimeout(40)
    }
    if (turns.length < 5) throw new Error(`Only ${turns.length} pages were turned while the book was indexed`)
    await page.getByText(/^Page (?!1 )\d+ of/).waitFor()
    await openDeepView()
    await names.waitFor()
    yield { name: 'a page turn meanwhile', measured: median(turns), atMost: 50, unit: 'ms' }
    const slowest = turns.toSorted((a, b) => b - a)[Math.floor(turns.length / 20)]!
    yield { name: 'the slowest twentieth of those', measured: slowest, atMost: 50, unit: 'ms' }
  }
}
