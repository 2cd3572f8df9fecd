import { afterAll, expect, test, vi } from 'vitest'
import { narrated } from '../test/books.ts'
import { epub } from '../test/epub.ts'
import { wav } from '../test/media.ts'
import { startLecternCloud } from '../test/servers/lectern-cloud.ts'
import { addAlignment } from '../test/servers/storyteller-alignment.ts'
import { startStoryteller } from '../test/servers/storyteller.ts'
import { webViewWindow } from '../test/web-view.ts'
import { seen, startApp } from './app.ts'
import { epubFile, importBook, sampleFile } from './import-book.ts'

vi.setConfig({ testTimeout: 180_000 })
const [peer, cloud] = await Promise.all([startStoryteller(), startLecternCloud()])
const aligner = addAlignment(peer, 'The Salt Road')
const cloudAligner = addAlignment(cloud.bookhost, 'Damson')
const { page, host } = await startApp({ env: { LECTERN_CLOUD_URL: cloud.url } })
afterAll(async () => {
  await Promise.all([peer.stop(), cloud.stopAll()])
  aligner.removeFiles()
  cloudAligner.removeFiles()
})

const inFront = page.locator(':not([inert] *)').filter({ visible: true })
const find = (role: 'button' | 'radio' | 'textbox' | 'checkbox', name: string | RegExp) =>
  page.getByRole(role, { name, exact: true }).and(inFront).first()
const press = (name: string | RegExp) => find('button', name).click()
const open = (path: string) => page.goto(`${host.origin}/${path}`)
const soon = <T>(read: () => T) => expect.poll(read, { timeout: 25_000 })
const ebookFile = (title: string) =>
  epubFile(
    epub({
      title,
      metadata: '<dc:creator>Ada Abbott</dc:creator>',
      pages: [{ name: 'one', title: 'One', body: `<p>${title}</p>` }],
    }),
  )

const audiobook = [{ href: 'one.wav', duration: 2, bytes: wav([{ seconds: 2, hertz: 440 }]) }]
peer.addBook({ uuid: 'salt', title: 'The Salt Road', audiobook })
peer.addBook({ uuid: 'alder', title: 'Alder', audiobook })
let serverUuid = ''

async function openFormats(uuid: string) {
  await open(`home/book/${uuid}`)
  await find('radio', 'Formats').click()
}

test('an imported ebook is uploaded, aligned with the audio across a restart, and swapped for the readaloud', async () => {
  await seen(page, 'Add Books & Sources').click()
  await press('Storyteller')
  await find('textbox', 'Server URL').fill(peer.url)
  await press('Login')
  await (
    await webViewWindow(host.data, peer.url)
  ).submit({ username: peer.username, password: peer.password })
  await seen(page, '1 library · reader').waitFor()
  await page.getByTestId('server-row-storyteller_manual').click()
  await page.waitForURL('**/source/*')
  serverUuid = page.url().split('/').at(-1)!
  await open('home')
  await seen(page, 'Recently Added').waitFor()
  const uuid = await importBook(page, await ebookFile('The Salt Road'))

  await openFormats(uuid)
  await press('Link another version…')
  await page.getByPlaceholder('Search your library').and(inFront).fill('Salt')
  await page
    .getByRole('dialog')
    .getByRole('button', { name: /The Salt Road/ })
    .click()
  await page.getByRole('dialog').last().getByRole('button', { name: 'Link', exact: true }).click()
  await seen(page, 'Linked "The Salt Road"').waitFor()

  await press('Create a readaloud')
  await seen(page, /^Already on /).waitFor()
  await press('Upload')
  await soon(aligner.processing).toHaveLength(1)
  expect(aligner.uploads.map(({ metadata }) => metadata.bookUuid)).toEqual(['salt'])
  await seen(page, /50%/).waitFor()

  aligner.finish(narrated())
  await openFormats(uuid)
  await find('button', 'Swap to readaloud').click({ timeout: 25_000 })
  await soon(() =>
    peer.received('GET /api/v2/books/salt/files').map(({ query }) => query.get('format')),
  ).toContain('readaloud')
  await find('button', 'Swap to readaloud').waitFor({ state: 'hidden' })
  await find('button', /^Download ebook/i).waitFor()
})

test('two downloaded copies are merged on the server, and the merged book takes over their files', async () => {
  await open('home')
  await page.locator('[aria-label^="Alder"]').and(inFront).first().click()
  await find('radio', 'Formats').click()
  await press(/^Download /)
  await seen(page, /^On this device/).waitFor()
  await importBook(page, await ebookFile('Alder, a Novel'))

  await open(`home/server-merge/${serverUuid}`)
  await find('checkbox', /Alder.*AUDIO/).click()
  await find('checkbox', /Alder.*EPUB/).click()
  await seen(page, 'Formats selected: EPUB x1, AUDIO x1').waitFor()
  await press('Start Merge')
  await seen(page, 'Merged book will be created here').waitFor()
  await press('Start Merge')
  await page.waitForURL('**/home/book/*')
  expect(peer.received('POST /api/v2/books/merge')).toHaveLength(1)
  await find('radio', 'Formats').click()
  await soon(() =>
    page
      .getByText(/^On this device/)
      .and(inFront)
      .count(),
  ).toBe(2)
})

test('files are uploaded to the hosted service despite a refused token, aligned and downloaded', async () => {
  async function pick(label: string, file: { name: string; buffer: Buffer }) {
    const [chooser] = await Promise.all([page.waitForEvent('filechooser'), press(label)])
    await chooser.setFiles({ ...file, mimeType: 'application/octet-stream' })
  }
  await open('home/servers')
  await press('Lectern Cloud')
  await press('Set up Lectern Cloud')
  await press('Upload & Align')
  await pick('Select file, Audiobook', sampleFile('tale.mp3'))
  await seen(page, 'Please choose an .m4b or .m4a audiobook file.').waitFor()
  await pick('Select file, Audiobook', sampleFile('tale.m4b'))
  await pick('Select file, Ebook', await ebookFile('Damson'))
  await seen(page, /2 file\(s\) selected/).waitFor()

  cloud.bookhost.fail('POST /api/v2/books/upload', { reply: { status: 401 }, times: 1 })
  await press('Upload now')
  await press('Start alignment')
  await find('button', 'Stop alignment').waitFor()
  expect(cloudAligner.uploads.at(-1)?.bytes).toEqual(sampleFile('tale.m4b').buffer)
  cloudAligner.finish(narrated())
  await seen(page, 'Your readaloud is ready. You can download it now.').waitFor()
  await press('OK')
  await press('Download readaloud')
  await soon(() => cloud.bookhost.received('GET /api/v2/books/:id/files')).not.toHaveLength(0)
})
