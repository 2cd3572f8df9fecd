/*
 * Measures the built app against local servers: the first sync of a large BookOrbit library, and
 * uploads of audiobooks in comparison to a bare tus client. Both upload clients send the same file
 * to the same tus server, which is mounted on the local cloud's book host. Small uploads come
 * before the large ones, so that the growth in memory shows whether it depends on the size of the
 * file.
 */
import { spawn } from 'node:child_process'
import { rmSync } from 'node:fs'
import { text } from 'node:stream/consumers'
import { FileStore } from '@tus/file-store'
import { Server } from '@tus/server'
import { sumBy } from 'es-toolkit/math'
import type { Browser } from 'playwright-core'
import { json } from '../test/servers/base.ts'
import { ORBIT_PASSWORD, startBookOrbit } from '../test/servers/bookorbit.ts'
import { startLecternCloud } from '../test/servers/lectern-cloud.ts'
import { openBuiltApp } from './built-app.ts'
import { type Area, compare, type Measurement, timed } from './measure.ts'
import { button, peakMemoryOf, scratchFolder, writeLargeM4b } from './real-screens.ts'
import { timeFirstSync } from './streaming.ts'

const UPLOAD_PATH = '/api/v2/books/upload'
/**
 * Both clients use this size, the app through the settings route and the bare one through its
 * script. Otherwise, their ratio would also compare chunk sizes.
 */
const CHUNK_BYTES = 8 * 2 ** 20
/**
 * Runs with `node -e`, where no script path is in `argv`, so the arguments start at 1. It prints
 * its own time, which leaves out the start of the process.
 */
const BARE_CLIENT = `
  import { createReadStream } from 'node:fs'
  import { Upload } from 'tus-js-client'
  const [path, endpoint] = process.argv.slice(1)
  const start = performance.now()
  const onSuccess = () => console.log(performance.now() - start)
  new Upload(createReadStream(path), { endpoint, chunkSize: ${CHUNK_BYTES}, onSuccess }).start()`

async function* firstSync(browser: Browser): AsyncGenerator<Measurement> {
  // The remainders make authors, narrators and series repeat as in a real library. Book 1800, for
  // example, is the second of `Series 0`.
  const peer = await startBookOrbit(
    Array.from({ length: 10_000 }, (_, at) => ({
      id: at + 1,
      title: `Book ${at}`,
      authors: [`Author ${at % 1400}`],
      narrators: [`Narrator ${at % 400}`],
      seriesName: `Series ${at % 1800}`,
      seriesIndex: Math.floor(at / 1800) + 1,
      hasCover: true,
      files: [{ id: at + 1, seconds: 3600 }],
    })),
  )
  await using app = await openBuiltApp(browser)
  const { page, host } = app
  await page.goto(`${host.origin}/home/server?provider=bookorbit_manual`)
  await page.getByTestId('server-url-input').fill(peer.url)
  await page.getByTestId('server-username-input').fill('reader')
  await page.getByTestId('server-password-input').fill(ORBIT_PASSWORD)
  const sync = await timeFirstSync(app, () => page.getByTestId('server-connect-submit').click())
  // A hundred requests for 10,000 books are 100 books each. With another count, the time would
  // belong to a different amount of work.
  if (peer.received('POST /api/v1/libraries/1/books').length !== 100)
    throw new Error('The sync was not whole')
  yield { name: 'first BookOrbit sync, 10,000 books', measured: sync.ms, atMost: 10_000, unit: 'ms' }
  await peer.stop()
}

async function* upload(browser: Browser): AsyncGenerator<Measurement> {
  using scratch = scratchFolder()
  const [small, large] = [scratch.file('small.m4b'), scratch.file('large.m4b')]
  writeLargeM4b(small, 128)
  writeLargeM4b(large, 1024)
  const cloud = await startLecternCloud()
  // The server resolves whichever promise is current when an upload ends, so `uploadInApp` must
  // renew it before each press.
  let finished = Promise.withResolvers<void>()
  const tus = new Server({
    path: UPLOAD_PATH,
    datastore: new FileStore({ directory: scratch.file('uploads') }),
    // Tells the waiting upload that all bytes have arrived. The file is deleted soon after,
    // because three rounds with two large uploads would otherwise fill 6 GB.
    async onUploadFinish(_request, { id }) {
      finished.resolve()
      setTimeout(() => rmSync(scratch.file(`uploads/${id}`), { force: true }), 200)
      return {}
    },
  })
  cloud.bookhost.mount(UPLOAD_PATH, (request, response) => tus.handle(request, response))
  cloud.bookhost.route('GET /api/v2/settings/maxUploadChunkSize', () =>
    json({ maxUploadChunkSize: CHUNK_BYTES }),
  )

  await using app = await openBuiltApp(browser, { env: { LECTERN_CLOUD_URL: cloud.url } })
  const { page, host } = app
  await page.goto(`${host.origin}/home/servers`)
  for (const name of ['Lectern Cloud', 'Set up Lectern Cloud', 'Upload & Align'])
    await button(page, name).click()

  // Takes one file from the picker to the end of its upload. It ends on a screen from which the
  // next call can pick another file.
  async function uploadInApp(path: string): Promise<number> {
    // Must wait for the event before the click, or the chooser could open unnoticed.
    const chooser = page.waitForEvent('filechooser')
    await button(page, /, Audiobook$/).click()
    await (await chooser).setFiles(path)
    await page.getByText('Verify files').waitFor({ timeout: 60_000 })
    // Scrolls to the button and waits until it is steady, so that this isn't part of the time.
    await button(page, 'Upload now').hover()
    // A promise from the previous upload is already resolved and would end the measurement at
    // once.
    finished = Promise.withResolvers()
    const ms = await timed(() => Promise.all([button(page, 'Upload now').click(), finished.promise]))
    await page.getByText('Refresh status').waitFor()
    return ms
  }
  async function uploadBare(): Promise<number> {
    // Each call starts a new process, whose memory isn't part of `peakMemory`.
    const given = ['--input-type=module', '-e', BARE_CLIENT, large, cloud.bookhost.url + UPLOAD_PATH]
    return Number(await text(spawn(process.execPath, given).stdout))
  }
  const processes = await browser.newBrowserCDPSession()
  /** Returns the peak memory of the host and all pages together. */
  async function peakMemory(): Promise<number> {
    const { processInfo } = await processes.send('SystemInfo.getProcessInfo')
    const pages = processInfo.filter(({ type }) => type === 'renderer').map(({ id }) => id)
    return sumBy([host.pid, ...pages], peakMemoryOf)
  }

  // As often as the large file below, because each upload leaves some garbage
  for (let time = 0; time < 3; time++) await uploadInApp(small)
  // This baseline must be read after the small uploads and before the first large one.
  const afterSmall = await peakMemory()
  // Three rounds without a warm-up make exactly three large uploads in the app, as many as the
  // small ones above.
  yield compare(
    '1 GB uploaded',
    2,
    { measured: () => uploadInApp(large), yardstick: uploadBare },
    { rounds: 3, warmUp: 0 },
  )
  yield {
    name: '  more memory than for 128 MB',
    measured: (await peakMemory()) - afterSmall,
    atMost: 64,
    unit: 'MB',
  }
  await cloud.stopAll()
}

/** Measures BookOrbit's first sync, and uploads to a server that makes readalouds, in the built app. */
export const readalouds: Area = async function* ({ browser }) {
  yield* firstSync(browser)
  yield* upload(browser)
}
