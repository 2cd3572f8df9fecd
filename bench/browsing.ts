import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import type { Browser, Page } from 'playwright-core'
import { filledLibrary } from '../e2e/filled-library.ts'
import { openBuiltApp, timeUntilShown } from './built-app.ts'
import { type Area, compare, median } from './measure.ts'

/** Lets the work after an action end before the next one is measured. */
const REST_MS = 500
const SCREENS_A_SECOND = 4

declare global {
  /** Returns the label of the book at this point of the window, once its cover has loaded. */
  var bookAt: (x: number, y: number) => string
  /** When the first book with a loaded cover became visible. */
  var firstCover: Promise<number>
}

function addPageHelpers() {
  globalThis.bookAt = (x, y) => {
    // Found by their position, because an open menu covers the elements below it
    const cell = [
      ...document.querySelectorAll(
        ':is([aria-label="Library books"], [aria-label$=" grid"]) [role=listitem]',
      ),
    ].find((item) => {
      const { left, right, top, bottom } = item.getBoundingClientRect()
      return (
        left <= x && x < right && top <= y && y < bottom && item.checkVisibility({ visibilityProperty: true })
      )
    })
    return cell?.querySelector('img')?.complete ? (cell.querySelector('[aria-label]')?.ariaLabel ?? '') : ''
  }
  globalThis.firstCover = new Promise((seen) => {
    const look = () => {
      const cover = document.querySelector<HTMLImageElement>('[role=listitem] img')
      if (cover?.checkVisibility({ opacityProperty: true })) seen(performance.now())
      else requestAnimationFrame(look)
    }
    look()
  })
}

async function openLibraryOf(browser: Browser, books: number) {
  const data = await filledLibrary(books)
  {
    // Its servers don't exist, and each failed sync makes all screens read again
    using library = new DatabaseSync(join(data, 'database/vuruzaviviv.ud'))
    library.exec(`update preferences set value = json_set(value, '$.autoSyncOnHomeOpen', json('false'))
      where name = 'network'`)
  }
  const opened = await openBuiltApp(browser, { data })
  await opened.page.addInitScript(addPageHelpers)
  return opened
}
type App = Awaited<ReturnType<typeof openLibraryOf>>

/**
 * Waits until the app has looked for copies among the 10,000 new books, which it does once after its start. That is
 * measured separately.
 */
async function waitForLinking({ page, host }: App) {
  using library = new DatabaseSync(join(host.data, 'database/vuruzaviviv.ud'), { timeout: 30_000 })
  const passed = library.prepare('select 1 from link_input_stamp where pass_version = version')
  while (!passed.get()) await page.waitForTimeout(100)
}

async function timeHome({ page, host }: App) {
  // The app deletes the launch cache at start, and saves a new one after its first writes
  while (!existsSync(join(host.data, 'cache/launch-cache-v1.json'))) await page.waitForTimeout(100)
  await page.goto('about:blank')
  await page.waitForTimeout(REST_MS)
  await page.goto(host.origin)
  const ms = await page.evaluate(() => firstCover)
  await page.waitForTimeout(REST_MS)
  return ms
}

const button = (page: Page, name: string | RegExp) =>
  page.getByRole('button', { name, exact: true }).filter({ visible: true }).first()
const showsText = (text: string) =>
  [...document.querySelectorAll('[role=heading], button')].some(
    (element) => element.textContent.includes(text) && element.checkVisibility(),
  )
const showsRow = ([y, label]: readonly [number, string]) => new RegExp(label).test(bookAt(150, y))
/** A point below the filter bar, and below the header once the list has scrolled. */
const FIRST_ROW = 200
const TOP_ROW = 130

/** Scrolls the visible grid. Returns its longest frame, and in how many frames a visible cell had no book. */
async function scrollGrid(speed: number) {
  const grid = [...document.querySelectorAll('div')].find(
    (element) => element.scrollHeight > 20_000 && /auto|scroll/.test(getComputedStyle(element).overflowY),
  )!
  const start = await new Promise(requestAnimationFrame)
  const result = { longest: 0, blank: 0 }
  for (let last = start; last - start < 4000;) {
    const now = await new Promise(requestAnimationFrame)
    result.longest = Math.max(result.longest, now - last)
    last = now
    const cell = document.elementFromPoint(70, innerHeight - 120)?.closest('[role=listitem]')
    if (!cell?.querySelector('button')) result.blank++
    grid.scrollTop = ((now - start) / 1000) * speed * innerHeight
  }
  return result
}

/** Measures Home, the library and a book's page with 10,000 books. */
export const browsing: Area = async function* ({ browser }) {
  await using many = await openLibraryOf(browser, 10_000)
  {
    await using few = await openLibraryOf(browser, 100)
    const sides = { measured: () => timeHome(many), yardstick: () => timeHome(few) }
    const home = await compare('home with its covers', 1.3, sides, { rounds: 3, warmUp: 0 })
    yield home
    yield { name: 'the same by the clock', measured: home.measured, atMost: 1000, unit: 'ms' }
  }

  const { page } = many
  async function time<Given>(act: () => Promise<unknown>, isShown: (given: Given) => unknown, given: Given) {
    await page.waitForTimeout(REST_MS)
    return timeUntilShown(page, act, isShown, given)
  }
  async function row<Case>(name: string, atMost: number, cases: Case[], run: (one: Case) => Promise<number>) {
    const all: number[] = []
    for (const one of cases) all.push(await run(one))
    return { name, measured: median(all), atMost, unit: 'ms' }
  }
  const tab = (name: string) => page.getByRole('tab', { name })
  const choice = (name: string) => page.getByRole('menuitemcheckbox', { name, exact: true })
  await page.waitForTimeout(4000)
  await waitForLinking(many)

  yield row('the library tab, the first time', 200, ['All Books'], (text) =>
    time(() => tab('Library').click(), showsText, text),
  )
  yield row('All Books, the first time', 200, ['^Amber'], (label) =>
    time(() => button(page, 'All Books').click(), showsRow, [FIRST_ROW, label] as const),
  )
  yield row('a jump by letter', 200, ['Midnight', 'Crimson', 'Hidden', 'Last', 'Early'], (word) =>
    time(() => page.getByRole('slider').press(word[0]!), showsRow, [TOP_ROW, `^${word}`] as const),
  )
  await page.getByRole('slider').press('a')

  await button(page, /^Sort/).click()
  const orders = [
    ['Title', '^Northern'],
    ['Author', 'Ada Abbott'],
    ['Author', 'Karin'],
  ] as const
  yield row('a changed order', 200, [...orders], ([name, label]) =>
    time(() => choice(name).click(), showsRow, [FIRST_ROW, label] as const),
  )
  await choice('Title').click()
  await page.keyboard.press('Escape')

  await button(page, /^Filter/).click()
  const filters = [
    ['Finished', 'finished'],
    ['Reading', 'percent'],
    ['Unread', '^(?!.*(percent|finished)).'],
  ] as const
  yield row('a changed filter', 200, [...filters], ([name, label]) =>
    time(() => choice(name).click(), showsRow, [FIRST_ROW, label] as const),
  )
  // A tap on a downloaded book can open the book instead of its page
  await choice('Not Downloaded').click()
  await page.keyboard.press('Escape')
  // Until then, the rows are those of the previous filter
  await page.getByRole('status', { name: /updating$/ }).waitFor({ state: 'detached' })
  await page.waitForTimeout(REST_MS)

  yield row("a book's page", 150, [0, 1, 2, 3, 4], async (place) => {
    await page.waitForURL('**/all-books')
    const y = FIRST_ROW + 81 * place
    const label = await page.waitForFunction((top) => bookAt(150, top), y)
    const [title] = (await label.jsonValue()).split(',')
    const ms = await time(
      () => page.mouse.click(150, y),
      (text) =>
        [...document.querySelectorAll('[role=heading]')].some(
          (heading) => heading.textContent === text && heading.checkVisibility(),
        ),
      title,
    )
    await button(page, 'Back').click()
    return ms
  })

  await tab('Home').click()
  yield row('a changed status, until home shows it', 100, [0, 1, 2], async () => {
    const reading = page.getByRole('list', { name: 'Currently Reading books' }).getByRole('button').first()
    const [title] = (await reading.getAttribute('aria-label'))!.split(',')
    await reading.click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Mark as finished' }).click()
    return time(
      () => button(page, 'OK').click(),
      (text) => document.querySelector(`[aria-label="Finished books"] [aria-label^="${text},"]`),
      title,
    )
  })

  await page.goto(`${many.host.origin}/library/server-books/00000000-0001-4000-8000-000000000001`)
  await page.waitForFunction(() => bookAt(70, 350))
  await page.waitForTimeout(4000)
  const { longest, blank } = await page.evaluate(scrollGrid, SCREENS_A_SECOND)
  yield { name: 'scrolling the grid, the longest frame', measured: longest, atMost: 50, unit: 'ms' }
  yield { name: 'frames with a blank cell', measured: blank, atMost: 0, unit: '' }

  // The search of a grid reacts to every key; that of a tab first waits 200 ms
  const search = page.getByRole('searchbox', { name: 'Search Audiobookshelf' })
  yield row(
    'a key typed into the search',
    100,
    ['Midnight', 'Crimson', 'Hidden', 'Jade', 'Last'],
    async (word) => {
      await search.fill(`${word.slice(0, 4)}q`)
      await page.getByText(/^No books match/).waitFor()
      return time(
        () => search.press('Backspace'),
        ([y, label]) => bookAt(70, y).startsWith(label),
        [350, word] as const,
      )
    },
  )
}
