/*
 * Measures the built app with local Audiobookshelf and Plex servers of 5,000 books each: the first
 * sync, the opening of a long podcast, and the time from a tap to streamed sound. Each server is
 * filled before the app opens, and the app is then connected through its own screens.
 * `timeFirstSync` gets the last step of that as a callback, so the clock starts there, and it
 * reads the end of the sync from the app's database. Opening and playing are repeated five times
 * and reported as medians.
 */
import type { Browser, Page } from 'playwright-core'
import { ABS_ACCOUNT, absFile, startAudiobookshelf } from '../test/servers/audiobookshelf.ts'
import { plexTrack, startPlex } from '../test/servers/plex.ts'
import { webViewWindow } from '../test/web-view.ts'
import { type BuiltApp, openBuiltApp, timeUntilShown, timeWithLongestBlock } from './built-app.ts'
import { timeToSound, watchPage } from './listening.ts'
import { type Area, type Measurement, median, timed } from './measure.ts'
import { button } from './real-screens.ts'

const ITEMS = 5000
const EPISODES = 2000
/** A Plex sync pauses for 50 ms between batches of 100 albums. */
const PLEX_PAUSES_MS = (ITEMS / 100 - 1) * 50
const DESCRIPTION = '<p>A keeper, a lamp and the long winter in which the ferry stayed away.</p>'.repeat(6)

const row = (name: string, measured: number, atMost: number): Measurement => ({
  name,
  measured,
  atMost,
  unit: 'ms',
})
const numbers = (count: number) => Array.from({ length: count }, (_, number) => number)

const WORDS =
  'Salt Ember Ferry Chart Island Winter Lamp Keeper Orchard Glass River Crown Ash Moth Stone Harbour Thorn Bell'.split(
    ' ',
  )
/**
 * Uses the 18 words as digits, lowest first: 1000 gives 10, 1 and 3, which is "River Ember Chart".
 * Titles are unique below 18³ = 5,832, so `ITEMS` must stay under that.
 */
const titleOf = (number: number) =>
  [1, WORDS.length, WORDS.length ** 2]
    .map((step) => WORDS[Math.floor(number / step) % WORDS.length])
    .join(' ')
/** The length that the server reports. Only two books are played, so the files of the others can be shorter. */
const secondsOf = (number: number) => 7200 + number * 11

/** Measures the first sync of a server. Includes blocks in the seconds after it, while the screens update. */
export async function timeFirstSync({ page, host }: BuiltApp, start: () => Promise<unknown>) {
  using library = host.openDatabase()
  // Matches any server that has been synced, so the app must not have one before `start`, or the
  // wait would end at once.
  const synced = library.prepare('select 1 from server where last_synced_at is not null')
  let ms = 0
  const { longestBlock } = await timeWithLongestBlock(page, async () => {
    ms = await timed(async () => {
      await start()
      while (!synced.get()) await page.waitForTimeout(20)
    })
    // Outside `timed`, so these three seconds count for the longest block but not for `ms`.
    await page.waitForTimeout(3000)
  })
  return { ms, longestBlock }
}

async function searchFor(page: Page, title: string) {
  await page.goto(new URL('/home', page.url()).href)
  await page.getByRole('searchbox').fill(title)
  // The label only has to begin with the title. Elements in an inert part of the page are left
  // out, because they can't be clicked.
  const result = page.locator(`[aria-label^="${title}"]:not([inert] *)`).filter({ visible: true }).first()
  await result.waitFor()
  // Lets work that still follows the search finish, so that it isn't counted in the click that a
  // caller measures next.
  await page.waitForTimeout(1500)
  return result
}

async function* audiobookshelf(browser: Browser): AsyncGenerator<Measurement> {
  const peer = await startAudiobookshelf()
  const [short, hour] = [absFile('a.mp3', 1), absFile('hour.mp3', 3600)]
  // Items 0 and 1 get the two fixed titles and a file of a real hour, because they are played.
  // From item 2 on, the title list gives undefined and `titleOf` takes over. Item 1000 reports
  // 7200 + 11,000 = 18,200 seconds for a file of one second, and is the second book of Series 100.
  for (const number of numbers(ITEMS))
    peer.put({
      id: `book-${number}`,
      title: ['Low Water', 'High Water'][number] ?? titleOf(number),
      author: `Author ${number % 700}`,
      narrator: `Narrator ${number % 200}`,
      description: DESCRIPTION,
      series: { name: `Series ${number % 900}`, sequence: String(Math.floor(number / 900) + 1) },
      hasCover: true,
      files: [number < 2 ? hour : { ...short, seconds: secondsOf(number) }],
    })
  // One episode per day. `Date.UTC` carries days beyond the end of a month over, so Episode 31
  // falls on 1 February, and Episode 1999 is the newest.
  const episodes = numbers(EPISODES).map((number) => ({
    id: `e${number}`,
    title: `Episode ${number}`,
    description: DESCRIPTION,
    publishedAt: Date.UTC(2019, 0, number + 1),
    audio: absFile(`${number}.mp3`, 0.1),
  }))
  peer.put({ id: 'show', title: 'Door Talk', episodes })

  await using app = await openBuiltApp(browser)
  const { page, host } = app
  await page.getByText('Add Books & Sources').first().click()
  await button(page, 'Audiobookshelf').click()
  await page.getByRole('textbox', { name: 'Server URL' }).fill(peer.url)
  await page.getByRole('textbox', { name: /username/i }).fill(ABS_ACCOUNT.username)
  await page.locator('input[type=password]').fill(ABS_ACCOUNT.password)
  // The time starts with the key that sends the form, so it includes signing in.
  const sync = await timeFirstSync(app, () => page.keyboard.press('Enter'))
  yield row('first Audiobookshelf sync, 5,000 items', sync.ms, 10_000)
  yield row('  its longest block', sync.longestBlock, 100)

  await page.goto(`${host.origin}/home/settings/podcasts`)
  await page.getByRole('switch', { name: 'Show Podcasts' }).click()
  await page.waitForTimeout(500)
  // The search is repeated in each round but isn't timed. The clock runs from the click until the
  // button of the newest episode is in the document.
  const opens: number[] = []
  for (let round = 0; round < 5; round++) {
    const show = await searchFor(page, 'Door Talk')
    opens.push(
      await timeUntilShown(
        page,
        () => show.click(),
        () => document.querySelector('[aria-label="More for Episode 1999"]'),
      ),
    )
  }
  yield row('opening a show of 2,000 episodes', median(opens), 200)

  // Two books are opened in turn, so that the player never has the one that is opened
  await page.addInitScript(watchPage)
  // Each book is found by search once. After that its address is enough, so the search has no part
  // in the times.
  const addresses: string[] = []
  for (const title of ['Low Water', 'High Water']) {
    await (await searchFor(page, title)).click()
    await page.waitForURL('**/book/*')
    addresses.push(page.url())
  }
  // Rounds 0, 2 and 4 open Low Water, and 1 and 3 open High Water.
  const taps: number[] = []
  for (let round = 0; round < 5; round++) taps.push(await timeToSound(page, addresses[round % 2]!))
  yield row('from the tap to streamed sound', median(taps), 600)
  await peer.stop()
}

async function* plex(browser: Browser): AsyncGenerator<Measurement> {
  const peer = await startPlex()
  // The track's file lasts a tenth of a second. Its duration is replaced after the spread, in
  // milliseconds here: item 10 reports 7,310,000.
  for (const number of numbers(ITEMS))
    peer.put({
      ratingKey: `book-${number}`,
      title: titleOf(number),
      parentTitle: `Author ${number % 700}`,
      tracks: [{ ...plexTrack(titleOf(number), 1, 0.1), duration: secondsOf(number) * 1000 }],
    })
  // The server has to run before the app, which gets the server's settings in its environment.
  await using app = await openBuiltApp(browser, { env: peer.settings })
  const { page, host } = app
  await page.getByText('Add Books & Sources').first().click()
  await button(page, /^Plex/).click()
  await (await webViewWindow(host.data, '/auth')).click('button')
  await button(page, 'Tom, Managed').click()
  const library = page.getByRole('switch', { name: 'Den Audiobooks' })
  await library.waitFor()
  // Switching the library on starts the sync, so signing in and choosing the user are not in this
  // time, unlike with Audiobookshelf.
  const sync = await timeFirstSync(app, () => library.click())
  // 5,000 albums are 50 batches with 49 pauses, or 2,450 ms. They take as long on a fast machine
  // as on a slow one, so they are removed before the result is scaled by the machine's speed.
  yield row('first Plex sync, 5,000, without pauses', sync.ms - PLEX_PAUSES_MS, 10_000)
  yield row('  its longest block', sync.longestBlock, 100)
  await peer.stop()
}

/** Measures Audiobookshelf, Plex and podcasts in the built app, with local servers. */
export const streaming: Area = async function* ({ browser }) {
  yield* audiobookshelf(browser)
  yield* plex(browser)
}
