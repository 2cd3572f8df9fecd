import { globSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { Browser } from 'playwright-core'
import { bookEntry, feedXml, startOpds, xml } from '../test/servers/opds.ts'
import { startPatreon } from '../test/servers/patreon.ts'
import { webViewWindow } from '../test/web-view.ts'
import { openBuiltApp, timeUntilShown, timeWithLongestBlock } from './built-app.ts'
import { timed, type Area, type Measurement } from './measure.ts'
import { seen, until } from './real-screens.ts'

const titles = (count: number) => Array.from({ length: count }, (_, at) => `Volume ${at + 1}`)

async function* catalog(browser: Browser): AsyncGenerator<Measurement> {
  const peer = await startOpds(titles(10_000), { pageSize: 100 })
  await using app = await openBuiltApp(browser)
  const { page, host } = app
  await page.goto(`${host.origin}/home/server?provider=opds_manual`)
  await page.getByTestId('server-url-input').fill(peer.url)
  await page.getByTestId('server-username-input').fill('reader')
  await page.getByTestId('server-password-input').fill('secret')
  await page.getByTestId('server-connect-submit').click()
  await page.getByRole('button', { name: 'View OPDS server details' }).click()
  await page.waitForURL(/\/(source|server-detail)\//)
  await page.goto(page.url().replace('/source/', '/server-detail/'))
  await seen(page, 'Browse Catalog').waitFor()
  const { longestBlock } = await timeWithLongestBlock(page, () =>
    seen(page, /^10,?000 books indexed/).waitFor({ timeout: 120_000 }),
  )
  yield { name: 'indexing 10,000 books: the longest block', measured: longestBlock, atMost: 100, unit: 'ms' }

  const feed = xml(
    feedXml(
      'Long',
      titles(5000)
        .map((title) => bookEntry(`Long ${title}`))
        .join(''),
    ),
  )
  peer.route('GET /opds/lending', () => feed)
  await seen(page, 'Browse Catalog').click()
  const measured = await timeUntilShown(
    page,
    () => seen(page, 'Lending').click(),
    () => document.querySelector('[aria-label^="Long Volume 1,"]'),
  )
  yield { name: 'a feed of 5,000 entries, until it shows', measured, atMost: 1000, unit: 'ms' }
  await peer.stop()
}

async function* serial(browser: Browser): AsyncGenerator<Measurement> {
  const patreon = await startPatreon()
  const campaign = patreon.addCampaign('7', 'Ida Marsh')
  for (const title of titles(1000)) campaign.publish(title)
  await using app = await openBuiltApp(browser, { qa: true, env: { LECTERN_PATREON_SITE: patreon.url } })
  const { page, host } = app
  page.setDefaultTimeout(40_000)
  await page.goto(`${host.origin}/home/settings/lectern-labs`)
  await page.getByRole('switch', { name: 'Patreon' }).first().click()
  await seen(page, 'New chapters').waitFor()
  await page.goto(`${host.origin}/home/servers`)
  await seen(page, 'Connect Patreon').click()
  await seen(page, 'Continue in the window that opened').waitFor()
  await (await webViewWindow(host.data, '/login')).submit({ password: 'secret' })
  await seen(page, 'Patreon (Rea Der)').click()
  await page.waitForURL('**/source/*')
  await page.goto(page.url().replace('/source/', '/server-detail/'))
  await seen(page, 'Browse Campaigns').click()
  await seen(page, 'Sync campaigns to library').click()
  await seen(page, /Library \(1 books\)/i).waitFor()
  await seen(page, 'by Ida Marsh').click()
  await seen(page, /^(Start Reading|Download.*)$/).click()
  await page.getByRole('button', { name: 'Table of contents' }).waitFor()
  await page.goBack()

  const chapters = () =>
    new Map(
      globSync(join(host.data, 'documents/**/OEBPS/post-*.xhtml')).map((file) => [
        file,
        statSync(file).mtimeMs,
      ]),
    )
  await page.waitForURL('**/book/*')
  using library = host.openDatabase()
  const hasNewest = library.prepare("select 1 from ebook where instr(positions, 'post-1001.')")
  const before = chapters()
  if (before.size !== 1000) throw new Error(`The book has ${before.size} chapters`)
  campaign.publish('The newest')
  const asked = patreon.requests.length
  // When the app comes to the front an hour later, it starts a check, after a delay that isn't measured
  await page.evaluate(`{
    const now = Date.now
    Date.now = () => now() + 3_600_000
    dispatchEvent(new Event('pagehide'))
    dispatchEvent(new Event('pageshow'))
  }`)
  await until(() => patreon.requests.length > asked)
  const measured = await timed(() => until(() => hasNewest.get()))
  yield { name: 'a new chapter in a book of 1,000', measured, atMost: 2000, unit: 'ms' }
  const after = chapters()
  const rewritten = [...before].filter(([file, time]) => after.get(file) !== time).length
  yield { name: 'other chapters rewritten for it', measured: rewritten, atMost: 0, unit: 'files' }
  await patreon.stop()
}

/** Measures catalogs and serials in the built app. */
export const catalogs: Area = async function* ({ browser }) {
  yield* catalog(browser)
  yield* serial(browser)
}
