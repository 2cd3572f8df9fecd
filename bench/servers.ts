/*
 * Measures how the built app syncs 10,000 books and downloads an audiobook of a gigabyte from a
 * local Storyteller server. The server's answers wait for a gate that opens only when the app's
 * request has arrived, so signing in and loading pages aren't part of the times. The end of a step
 * is read from the app's database or its files. Limits are mostly relative: the second sync is
 * compared with the first, and the download with curl and a file copy from the same round.
 */
import { ok } from 'node:assert'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { copyFileSync, globSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { Browser } from 'playwright-core'
import { json } from '../test/servers/base.ts'
import { startStoryteller, type StorytellerServer } from '../test/servers/storyteller.ts'
import { webViewWindow } from '../test/web-view.ts'
import { openBuiltApp, timeWithLongestBlock } from './built-app.ts'
import { median, timed, type Area, type Measurement } from './measure.ts'
import { seen, until } from './real-screens.ts'

const BOOKS = 10_000
const LIST = 'GET /api/v2/books'
const FILES = 'GET /api/v2/books/:id/files'

/** Opens the built app on its servers page, signed in to the server. */
async function openSignedIn(browser: Browser, peer: StorytellerServer) {
  // The spread passes on the app's disposer too, so a caller has to hold the result with `await
  // using`. The database connection is separate and needs its own `using`.
  const app = await openBuiltApp(browser)
  const { page, host } = app
  await page.goto(`${host.origin}/home/server?url=${peer.url}`)
  await seen(page, 'Login').click()
  const { username, password } = peer
  await (await webViewWindow(host.data, peer.url)).submit({ username, password })
  await seen(page, 'Your Servers').waitFor()
  const library = host.openDatabase()
  // Returns the first column of the first row, or undefined without a row. `until` retries on
  // every falsy value, so a missing row, null and a count of 0 all mean "not yet".
  const read = (query: string) => Object.values(library.prepare(query).get() ?? {})[0]
  return { ...app, library, read }
}

function fillLibrary(peer: StorytellerServer) {
  // The 13 words act as digits, lowest first: book 200 is "The Last Winter of Salt 200". The
  // number at the end keeps titles unique. Word and number together give each book its own author,
  // while 5,200 narrators are shared. Odd books form 1,000 series of five: book 4001 is the third
  // of Cycle 1.
  const words = 'Amber Salt Winter Iron Hidden Last River Crown Garden Letter Tide Glass Harbour'.split(' ')
  const word = (at: number) => words[at % words.length]
  for (let at = 0; at < BOOKS; at++)
    peer.addBook({
      title: `The ${word(at)} ${word(Math.floor(at / 13))} of ${word(Math.floor(at / 169))} ${at}`,
      description: 'The tide came in over the flats, and the lamps went out one by one. '.repeat(8),
      authors: [`${word(at)} Writer${at % 2500}`],
      narrators: [`${word(at)} Speaker${at % 400}`],
      series: at % 2 ? [{ name: `Cycle ${at % 2000}`, position: Math.floor(at / 2000) + 1 }] : [],
      tags: [`Tag ${at % 50}`, `Theme ${at % 31}`],
    })
  // Prepared in advance, because the server's time isn't measured
  const list = json([...peer.books.values()])
  // The answer is made once from the books present now, so this has to follow the loop.
  peer.route(LIST, () => list)
}

async function* syncs(browser: Browser): AsyncGenerator<Measurement> {
  const peer = await startStoryteller()
  fillLibrary(peer)
  // The gate has to be in place before the app signs in, or the list could arrive before the clock
  // starts.
  const gate = Promise.withResolvers<void>()
  peer.fail(LIST, { until: gate.promise })
  await using app = await openSignedIn(browser, peer)
  const { page, host, read } = app
  using library = app.library
  const syncedAt = () => read('select last_synced_at from server')

  await until(() => peer.received(LIST).length)
  let first = 0
  // `first` ends with the sync, but the watch for blocks goes on for the six seconds after it.
  const { longestBlock } = await timeWithLongestBlock(page, async () => {
    gate.resolve()
    first = await timed(() => until(syncedAt))
    // Linking and the clean-up follow a sync, and must not block either
    await delay(6000)
  })
  // A sync that stored only some of the books would look fast, so the count is checked before the
  // time is reported.
  ok(read('select count(*) from book') === BOOKS)
  yield { name: 'the first sync of 10,000 books', measured: first, atMost: 10_000, unit: 'ms' }
  yield { name: 'its longest block', measured: longestBlock, atMost: 100, unit: 'ms' }

  // The triggers add a row for each book row that the app inserts, updates or deletes. They are
  // created after the first sync, so that its 10,000 inserts don't count. The table can't be a
  // temporary one, which only this connection would see.
  library.exec('create table written (uuid)')
  for (const change of ['insert', 'update', 'delete'])
    library.exec(
      `create trigger count_${change} after ${change} on book begin insert into written values (1); end`,
    )
  // In a new run, which has the last list only in the database
  const again = Promise.withResolvers<void>()
  peer.fail(LIST, { until: again.promise })
  // Both values are read before the page is loaded, because loading it can already cause the
  // request. The first sync left its requests in the list and its time in the database, so only a
  // change from these values shows the new sync.
  const [asked, before] = [peer.received(LIST).length, syncedAt()]
  await page.goto(`${host.origin}/home/servers`)
  await seen(page, 'Your Servers').waitFor()
  await until(() => peer.received(LIST).length > asked)
  again.resolve()
  const measured = await timed(() => until(() => syncedAt() !== before))
  yield { name: 'the same with nothing changed', measured, yardstick: first, atMost: 0.33, unit: 'ms' }
  const written = Number(read('select count(*) from written'))
  yield { name: 'book rows written for it', measured: written, atMost: 0, unit: 'rows' }
  await peer.stop()
}

async function* gigabyte(browser: Browser): AsyncGenerator<Measurement> {
  const peer = await startStoryteller()
  // The 16 tracks refer to one buffer of 64 MB, which makes 1,024 MB to download without a
  // gigabyte of separate buffers here.
  const bytes = Buffer.alloc(64 << 20, 'narration')
  const tracks = Array.from({ length: 16 }, (_, at) => ({ href: `${at}.mp3`, duration: 4000, bytes }))
  const { uuid } = peer.addBook({ title: 'The Long Road', audiobook: tracks })
  await using app = await openSignedIn(browser, peer)
  const { page, host, read } = app
  using library = app.library
  // The later update of the status would change nothing if the audiobook had no row yet.
  await until(() => read('select count(*) from audiobook'))

  const [fetched, copied] = [join(host.data, 'curl'), join(host.data, 'copy')]
  const url = `${peer.url}/api/v2/books/${uuid}/files?format=audiobook`
  const options = ['-s', '-H', `Authorization: Bearer ${peer.tokens.issue()}`, '-o', fetched, url]
  const archives = () => globSync(join(host.data, 'documents/Books/**/*.audiobook'))
  const rounds: Record<'curl' | 'copy' | 'transfer' | 'unpacking', number>[] = []
  for (let round = 0; round < 3; round++) {
    // curl runs before the gate is set, since it asks the same route and would have to wait for
    // it. The copy needs the file that curl wrote.
    const curl = await timed(() => once(spawn('curl', options), 'exit'))
    const copy = await timed(() => copyFileSync(fetched, copied))
    // The next wait is for any archive in the Books folder, so the one from the last round has to
    // be gone. `force` accepts that the folder may not exist.
    for (const path of [fetched, copied, join(host.data, 'documents/Books')])
      rmSync(path, { recursive: true, force: true })

    const gate = Promise.withResolvers<void>()
    const open = peer.fail(FILES, { until: gate.promise })
    // Counted after curl's own request, so that a higher number can only come from the app.
    const asked = peer.received(FILES).length
    library.exec("update audiobook set download_status = 'QUEUED'")
    await page.goto(`${host.origin}/home/settings/downloads`)
    await seen(page, 'Downloading 0%').waitFor()
    await until(() => peer.received(FILES).length > asked)
    gate.resolve()
    // The transfer ends when the archive appears under its final name, and unpacking is the time
    // from then until the database says DOWNLOADED.
    const transfer = await timed(() => until(() => archives().length))
    const unpacking = await timed(() =>
      until(() => read('select download_status from audiobook') === 'DOWNLOADED'),
    )
    await seen(page, '1 book').waitFor()
    open()
    rounds.push({ curl, copy, transfer, unpacking })
  }
  // The median is taken of each value by itself, so the transfer and the curl time in a row can
  // come from different rounds. Sums are made within a round first.
  const typical = (time: (round: (typeof rounds)[number]) => number) => median(rounds.map(time))
  yield {
    name: '1 GB through the queue, beside curl',
    measured: typical(({ transfer }) => transfer),
    yardstick: typical(({ curl }) => curl),
    atMost: 1.5,
    unit: 'ms',
  }
  yield {
    name: 'and unpacked, beside curl and a copy',
    measured: typical(({ transfer, unpacking }) => transfer + unpacking),
    yardstick: typical(({ curl, copy }) => curl + copy),
    atMost: 1.5,
    unit: 'ms',
  }
  await peer.stop()
}

/** Measures the sync of a Storyteller server in the built app. */
export const servers: Area = async function* ({ browser }) {
  // One after the other, each with its own server and app, so that the sync doesn't compete with
  // the download.
  yield* syncs(browser)
  yield* gigabyte(browser)
}
