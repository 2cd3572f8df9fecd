import { afterAll, expect, test, vi } from 'vitest'
import { filesHolding } from '../test/files-holding.ts'
import { PLEX_MEMBER_PIN, plexTrack, startPlex } from '../test/servers/plex.ts'
import { startRelay } from '../test/servers/relay.ts'
import { webViewWindow } from '../test/web-view.ts'
import { controlsOf, seen, soon, startApp } from './app.ts'

vi.setConfig({ testTimeout: 120_000 })
const peer = await startPlex()
const { page, host } = await startApp({ env: peer.settings })
const { inFront, find, press } = controlsOf(page)
afterAll(() => peer.stop())

const position = async () => Number(await find('slider', 'Playback position').getAttribute('aria-valuenow'))

const track = plexTrack('The Harbour', 1, 240, { 'Low Water': 0, 'The Keeper': 80, 'High Water': 160 })
peer.put({ ratingKey: '10', title: 'The Harbour', parentTitle: 'Ida Marsh', tracks: [track] })
peer.put({ ratingKey: '11', title: 'On Tides', section: '3', tracks: [plexTrack('One', 1, 5)] })
const [atHome, away] = await Promise.all([startRelay(peer.url), startRelay(peer.url)])
away.setUp(false)
peer.addresses.splice(0, 1, away.url, atHome.url)

let serverPage = ''

test('signing in by PIN leads through user, server and library to the books', async () => {
  await seen(page, 'Add Books & Sources').click()
  await press(/^Plex/)
  await seen(page, 'Waiting for authentication...').waitFor()
  const cancelled = await webViewWindow(host.data, '/auth')
  await press('Cancel Plex sign-in')
  // Otherwise it could be taken for the next one
  await cancelled.close()
  await page.waitForURL('**/home/servers')
  await press(/^Plex/)
  await seen(page, 'Waiting for authentication...').waitFor()
  await (await webViewWindow(host.data, '/auth')).click('button')

  await find('button', 'Tom, Managed').waitFor()
  await press('Ida')
  await page.keyboard.type('0000\n')
  await seen(page, 'Could not switch to this user').waitFor()
  await press('OK')
  await press('Ida')
  await page.keyboard.type(PLEX_MEMBER_PIN)
  await press('Continue')

  await find('switch', 'Den Audiobooks').waitFor()
  await page.reload()
  await find('switch', 'Den Audiobooks').click()
  expect(await find('switch', 'Den Films').count()).toBe(0)
  await soon(() => peer.received('/photo/:/transcode').length).toBeGreaterThan(0)
  await press('Done')
  await page.waitForURL('**/home')
  await page.locator('[aria-label^="The Harbour"]').and(inFront).first().waitFor()

  await page.goto(`${host.origin}/home/servers`)
  await page.getByTestId('server-row-plex_manual').click()
  await page.waitForURL(/\/(source|server-detail)\//)
  serverPage = page.url().replace('/source/', '/server-detail/')
  await page.goto(serverPage)
  await seen(page, 'Connected as ida').waitFor()
})

test('a book streams with its chapters across a move of the server, which hears of the place, and its download plays offline', async () => {
  await press(/^Browse Library/)
  await press('Authors')
  await press(/^Ida Marsh/)
  await press('The Harbour, Ida Marsh')
  await page.waitForURL('**/book/*')
  const bookPage = page.url()
  peer.fail('/library/parts/*rest', { times: 1, stallAfter: 100_000 })
  await press('Start Listening')
  await soon(position).toBeGreaterThan(1)
  atHome.setUp(false)
  away.setUp(true)
  await find('tab', 'Chapters').click()
  await press(/High Water/)
  await find('tab', 'Playing').click()
  await seen(page, '3/3').waitFor()
  await soon(position).toBeGreaterThan(1)
  await press('Pause')
  expect(await position()).toBeLessThan(20)
  expect(await seen(page, /^\d\/3$/).textContent()).toBe('3/3')
  expect(away.url).toContain(peer.received('/library/parts/*rest').at(-1)?.headers.host)
  expect(filesHolding(host.data, /server-token-/)).toEqual([])
  await soon(() => track.viewOffset).toBeGreaterThan(160_000)
  await soon(() => peer.received('/:/timeline').at(-1)?.query.get('state')).toBe('paused')

  await page.keyboard.press('Escape')
  await find('radio', 'Formats').click()
  await press(/^Download /)
  await seen(page, /^On this device/).waitFor()
  // The downloaded file's chapters are loaded afterwards
  using library = host.openDatabase()
  const withChapters = library.prepare("select 1 from audiobook where instr(manifest, 'High Water')")
  await soon(() => withChapters.get()).toBeTruthy()

  await peer.stop()
  await page.goto(bookPage)
  await press(/^Resume/)
  await soon(position).toBeGreaterThan(4)
  await press('Pause')
  // The position was stored with the stream's address, and must also be valid for the downloaded file
  expect(await seen(page, /^\d\/3$/).textContent()).toBe('3/3')
  await peer.start()
})

test('switching to another library keeps the books of the first', async () => {
  await page.goto(serverPage)
  await press(/^Libraries/)
  await find('switch', 'Den Lectures').click()
  await seen(page, 'Den, Audiobooks').waitFor()
  await seen(page, /^unreachable/).waitFor()
  await press('Pin connection')
  await find('button', 'Unpin connection').waitFor()
  expect(await find('switch', 'Den Audiobooks').isChecked()).toBe(false)
})
