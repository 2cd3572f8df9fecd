import { afterAll, expect, test, vi } from 'vitest'
import { epub } from '../test/epub.ts'
import { ABS_ACCOUNT, absFile, startAudiobookshelf } from '../test/servers/audiobookshelf.ts'
import { startLecternCloud } from '../test/servers/lectern-cloud.ts'
import { startStoryteller } from '../test/servers/storyteller.ts'
import { webViewWindow } from '../test/web-view.ts'
import { controlsOf, readerText, seen, soon, startApp } from './app.ts'

vi.setConfig({ testTimeout: 120_000 })
const [peer, cloud, abs] = await Promise.all([startStoryteller(), startLecternCloud(), startAudiobookshelf()])
const { page, host } = await startApp({ env: { LECTERN_CLOUD_URL: cloud.url } })
const { inFront, find, press, answer } = controlsOf(page)
// Most steps begin with a start of the app
page.setDefaultTimeout(30_000)
afterAll(() => Promise.all([peer.stop(), cloud.stopAll(), abs.stop()]))

const open = (path: string) => page.goto(`${host.origin}/${path}`)
/**
 * Returns rows of the database. A page shows a change before it is stored, and loading another page would interrupt
 * that.
 */
function stored(query: string): unknown[] {
  using library = host.openDatabase()
  return library
    .prepare(query)
    .all()
    .flatMap((row) => Object.values(row))
}
const cover = (title: string) => page.locator(`[aria-label^="${title}"]`).and(inFront).first()

const line = '<p>The tide came in over the flats, and the lamps along the causeway went out one by one.</p>'
const ebookOf = (title: string) =>
  epub({
    title,
    pages: ['Low Water', 'The Causeway', 'Spring Tide'].map((chapter, index) => ({
      name: `c${index}`,
      title: chapter,
      body: `<h1>${chapter}</h1>${line.repeat(40)}`,
    })),
  })
for (const title of ['The Salt Road', 'Alder', 'Birch'])
  peer.addBook({ uuid: title, title, ebook: ebookOf(title) })
peer.addBook({ title: 'Cedar' }).readaloud = {
  uuid: 'r',
  status: 'PROCESSING',
  currentStage: 'TRANSCRIBE_CHAPTERS',
  stageProgress: 0.425,
}

/**
 * Returns the empty sign-in form. A window has its address before the page has loaded, and keeps the filled form until
 * the next page arrives.
 */
async function emptySignInForm() {
  const window = await webViewWindow(host.data, peer.url)
  await soon(() => window.evaluate(`document.querySelector('[name=password]')?.value`)).toBe('')
  return window
}
async function signInInWindow(password = peer.password) {
  await (await emptySignInForm()).submit({ username: peer.username, password })
}
/** Not within `cover`, which for a book in progress is the title link of its card. */
const waitForCoverPicture = (title: string) =>
  soon(() =>
    page
      .locator(`[aria-label^="${title}"] img`)
      .evaluateAll((images: HTMLImageElement[]) => images.some((image) => image.naturalWidth > 0)),
  ).toBe(true)
async function openBook(title: string) {
  await open('home')
  await cover(title).click()
  await page.waitForURL('**/book/*')
}
async function download(title: string) {
  await openBook(title)
  await find('radio', 'Formats').click()
  await press(/^Download /)
  await seen(page, /^On this device/).waitFor()
}
async function openServerPage() {
  await open('home/servers')
  await page.getByTestId('server-row-storyteller_manual').click()
  await press(/. settings$/)
  await page.waitForURL('**/server-detail/*')
}

test('a server is added by signing in on its own page, and its books arrive with their covers', async () => {
  await seen(page, 'Add Books & Sources').click()
  await press('Storyteller')
  await find('textbox', 'Server URL').fill(` ${peer.url}/ `)
  await press('Login')
  await (await emptySignInForm()).close()
  await seen(page, 'Failed to log in: Auth session result - cancel').waitFor()
  await answer('OK')
  // It was disabled while the window was open
  await soon(() => find('button', 'Login').evaluate((login) => login === document.activeElement)).toBe(true)

  await press('Login')
  await signInInWindow('wrong-password')
  await soon(() => peer.received('GET /api/v2/token/app')).toHaveLength(3)
  await signInInWindow()
  await seen(page, '1 library · reader').waitFor()
  await seen(page, 'Transcribing 43%').waitFor()
  await page.getByRole('img', { name: 'Connected' }).waitFor()

  await open('home')
  await waitForCoverPicture('Alder')
})

test('a place read while the server is down arrives there later, and a newer place there arrives here', async () => {
  const pageLabel = seen(page, /^Page \d+ of \d+$/)
  await download('The Salt Road')
  await peer.stop()
  await press('Start Reading')
  await seen(page, /^Page 1 of/).waitFor()
  for (const key of ['ArrowRight', 'ArrowRight']) await page.keyboard.press(key)
  await soon(() => pageLabel.innerText()).not.toMatch(/^Page 1 /)
  await page.goBack()
  await find('button', /^(Continue|Resume)/).waitFor()
  expect(peer.positions.size).toBe(0)

  await peer.start()
  await press(/^(Continue|Resume)/)
  await pageLabel.waitFor()
  await page.goBack()
  await soon(() => peer.positions.size).toBe(1)
  const { locator } = peer.positions.get('The Salt Road')!
  expect(locator).toMatchObject({
    href: expect.stringContaining('c0'),
    locations: { progression: expect.toSatisfy((at) => at > 0) },
  })

  const elsewhere = { ...JSON.parse(JSON.stringify(locator).replace('c0', 'c2')), text: undefined }
  peer.positions.set('The Salt Road', {
    locator: { ...elsewhere, locations: { progression: 0, totalProgression: 0.67 } },
    // A position counts as newer only if it is by a minute or more
    timestamp: Date.now() + 90_000,
  })
  await press(/^(Continue|Resume)/)
  await soon(() => readerText(page).locator('h1').innerText()).toBe('Spring Tide')
})

test('an expired sign-in is shown and renewed, and a second address is added and removed', async () => {
  peer.tokens.expire()
  await openServerPage()
  await seen(page, 'The saved sign-in stopped working').waitFor()
  await press('Login')
  const window = await emptySignInForm()
  await soon(() => window.evaluate(`document.querySelector('[name=username]').value`)).toBe(peer.username)
  await window.submit({ password: peer.password })
  await seen(page, '1 library · reader').waitFor()
  await page.getByRole('img', { name: 'Connected' }).waitFor()

  await openServerPage()
  await seen(page, 'Transcribing chapters, 42.5%').waitFor()
  await press('Name')
  await page.keyboard.type('Attic')
  await answer('Save')
  await page.getByRole('heading', { name: 'Attic' }).first().waitFor()
  await press('Connections')
  await press('Add address')
  await find('textbox', 'URL').fill(`${peer.url}/`)
  await answer('Add')
  await seen(page, 'This server already has that address.').waitFor()
  await find('textbox', 'URL').fill('http://127.0.0.1:2')
  await answer('Add')
  await seen(page, 'Unreachable').waitFor()
  await page.getByRole('button', { name: 'Remove', exact: true }).last().click()
  await answer('Remove')
  await seen(page, 'Unreachable').waitFor({ state: 'detached' })

  // Comes from another device
  const offered = `insert into server_connection (uuid, server_uuid, url, enabled, is_active, priority)
    select 'offered', server_uuid, '${peer.url.replace('127.0.0.1', 'localhost')}', 'false', 'false', 1 from server_connection`
  using library = host.openDatabase()
  library.exec(offered)
  await page.reload()
  await press('Use')
  await seen(page, 'Another of your devices uses this address.').waitFor({ state: 'detached' })
})

test('a finished book is deleted by itself, and removing the server keeps only what is downloaded', async () => {
  await open('home/settings/auto-delete')
  await find('switch', 'Auto-delete finished books').click()
  await answer('Turn On')
  await soon(() => stored("select value from preferences where name = 'autoDelete'")).toEqual([
    expect.stringContaining('"completedBooks":true'),
  ])
  await download('Alder')
  await press('More options')
  await find('menuitem', 'Mark as finished').click()
  await answer('OK')
  await find('button', /^Download /).waitFor()
  await soon(() =>
    stored("select download_status from ebook join book on book.uuid = book_uuid where title = 'Alder'"),
  ).toEqual(['NONE'])

  await openServerPage()
  await press('Remove Server')
  await answer('Remove')
  await seen(page, '1 book imported from this device').waitFor()
  await soon(() => stored("select uuid from server where provider = 'storyteller_manual'")).toEqual([])
  await open('home')
  await waitForCoverPicture('The Salt Road')
  await cover('The Salt Road').click()
  await page.waitForURL('**/book/*')
  await press(/^(Continue|Resume)/)
  await seen(page, /^Page \d+ of \d+$/).waitFor()
})

test('the hosted service is set up, gives a book despite an expired token, and is deleted', async () => {
  for (const title of ['Damson', 'Elm']) cloud.bookhost.addBook({ title, ebook: ebookOf(title) })
  await open('home/servers')
  await press('Lectern Cloud')
  await press('Set up Lectern Cloud')
  await seen(page, 'Support ID').waitFor()
  await press('Queue')
  await seen(page, 'Nothing is waiting or being processed.').waitFor()

  cloud.bookhost.fail('GET /api/v2/books/:id/files', { reply: { status: 401 }, times: 1 })
  await download('Damson')
  expect(cloud.received('/v2/mobile/bookhost/token')).toHaveLength(1)

  await open('delete-account')
  await press('Delete Account')
  await answer('Delete Account')
  await seen(page, 'Your Lectern Cloud account and 2 books stored in it are deleted.').waitFor()
  await open('home/servers')
  await seen(page, 'Tap to set up your Lectern Cloud library.').waitFor()
  await seen(page, '2 books imported from this device').waitFor()
})

test('a server is added by password, and signed in to again when its token has expired', async () => {
  async function submitPassword(password: string) {
    await page.getByPlaceholder('password').and(inFront).fill(password)
    await page.keyboard.press('Enter')
  }
  abs.put({ id: 'fir', title: 'Fir', files: [absFile('fir.wav', 1)] })
  await open('home/servers')
  await press('Audiobookshelf')
  await find('textbox', 'Server URL').fill(abs.url)
  await find('textbox', 'Username').fill(` ${ABS_ACCOUNT.username} `)
  await submitPassword('wrong-password')
  await seen(page, "Couldn't sign in to Audiobookshelf").waitFor()
  await answer('OK')
  await submitPassword(ABS_ACCOUNT.password)
  await seen(page, / · reader$/).waitFor()
  expect(await page.getByTestId('server-row-audiobookshelf_manual').count()).toBe(1)
  await press('Back')
  await cover('Fir').waitFor()

  abs.tokens.expire()
  await open('home/servers')
  await find('button', 'Sign in again').click({ timeout: 40_000 })
  await submitPassword(ABS_ACCOUNT.password)
  await page.getByRole('img', { name: 'Connected' }).waitFor()
})
