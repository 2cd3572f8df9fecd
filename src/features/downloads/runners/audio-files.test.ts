import { afterAll, beforeAll, expect, test } from 'vitest'
import { getLocalBookExtractedUrl, getLocalBookFileUrl } from '#app/core/files/storage-layout.ts'
import { getBook } from '#app/database/entries/entry-books.ts'
import { getServer } from '#app/database/servers/servers.ts'
import { audioEndsEarly } from '#app/features/downloads/audio-integrity.ts'
import { audioFiles } from '#app/platform/storage/audio-files.ts'
import { files } from '#app/platform/storage/files.ts'
import { store } from '#app/startup/store.ts'
import { openLibrary } from '../../../../test/library.ts'
import { file, json, startTestServer } from '../../../../test/servers/base.ts'
import { addBooks, addServer } from '../../../../test/small-library.ts'
import { downloadAudiobook, downloadAudioFiles } from './audio-files.ts'
import type { DownloadJob } from './download-job.ts'

/** 116 bytes of an MP4 file that declares 216. */
const bytes = Buffer.concat([
  Buffer.from('\0\0\0\x10ftypM4A \0\0\0\0\0\0\0\xc8mdat', 'latin1'),
  Buffer.alloc(92),
])
const peer = await startTestServer({
  'GET /:name': (request) => (request.bearer === 'fresh' ? file(request, bytes) : json({}, 401)),
})
afterAll(() => peer.stop())

beforeAll(async () => {
  await openLibrary()
  await addServer('home', 'audiobookshelf_manual')
  await addBooks({
    book: { on: 'home', audiobook: 'DOWNLOADING' },
    changed: { on: 'home', audiobook: 'DOWNLOADING' },
  })
})

async function startJob(bookUuid: string): Promise<DownloadJob> {
  return {
    bookUuid,
    format: 'audiobook',
    book: (await getBook(bookUuid))!,
    server: await getServer('home'),
    dispatch: store.dispatch,
    signal: new AbortController().signal,
    logPrefix: '[test]',
    stage: '',
    tags: {},
    reportProgress() {},
  }
}
const track = (localName: string, size: number | null) => ({
  localName,
  size,
  remoteUrl: `${peer.url}/${encodeURIComponent(localName)}`,
})

test('files come one by one: a token is renewed, a wrong size fails, and the next attempt skips what is whole', async () => {
  const job = await startJob('book')
  const auth = { token: 'expired', renew: async () => 'fresh' }
  const options = { source: 'test', credentials: () => ({ auth }) }

  await expect(downloadAudioFiles(job, [track('1.m4b', 116), track('2.mp3', 500)], options)).rejects.toThrow(
    'Incomplete download of file 2 of 2: 116 of 500 bytes',
  )
  const more = async () => [track('2.mp3', 116), track('3.mp3', null)]
  await downloadAudioFiles(job, [track('1.m4b', 116), track('2.mp3', 116)], { ...options, more })
  expect(peer.requests.map(({ path }) => path)).toEqual(['/1.m4b', '/1.m4b', '/2.mp3', '/2.mp3', '/3.mp3'])

  const length = await audioFiles.audioFileLength(getLocalBookFileUrl('book', 'audiobook', '1.m4b'))
  expect(audioEndsEarly(length)).toEqual({ size: 116, declared: 216, percent: 53, audioShare: 92 / 192 })
})

test('nothing stays of files that the server has replaced between two attempts', async () => {
  const job = await startJob('changed')
  const options = { source: 'test', credentials: () => ({ auth: { token: 'fresh' } }) }
  const cutOff = peer.fail('GET /:name', { skip: 1, cutAfter: 50 })
  await expect(
    downloadAudiobook(job, [track('Part 1.m4b', 116), track('Part 2.m4b', 116)], options),
  ).rejects.toThrow('connection was lost')
  cutOff()
  const folder = getLocalBookExtractedUrl('changed', 'audiobook')
  expect(await files.list(folder)).toEqual(['Part 1.m4b', 'Part 2.m4b.part'])
  await downloadAudiobook(job, [track('Één.m4b', 116), track('Twee.m4b', 116)], options)
  expect((await files.list(folder)).toSorted()).toEqual(['Twee.m4b', 'Één.m4b'])
})
