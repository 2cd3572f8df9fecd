import { beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { getLocalBookExtractedUrl } from '#app/core/files/storage-layout.ts'
import { db } from '#app/database/handles.ts'
import { setLinkingMode } from '#app/database/links/linking-mode.ts'
import { castFileOf } from '#app/database/storage/cast-files.ts'
import { getKeptBooks } from '#app/database/storage/kept-books.ts'
import { bookDownloadEndpoints } from '#app/features/downloads/endpoints.ts'
import { DISK_FULL_MESSAGE } from '#app/lib/errors/error-text.ts'
import { lecternNarration } from '#app/platform/speech/narration.ts'
import { files } from '#app/platform/storage/files.ts'
import { store } from '#app/startup/store.ts'
import { interceptDeviceCalls } from '../../../../test/connect-device.ts'
import { openLibrary } from '../../../../test/library.ts'
import { addBooks, linkBooks } from '../../../../test/small-library.ts'
import { analysisRun, analyzedBefore, startAnalysis } from './analysis-run.ts'
import { loadAnalysis, removeAnalysis, saveAnalysis } from './analysis-store.ts'
import { emptyAnalysis } from './analysis.ts'

const generate = vi.hoisted(() => {
  const mock = vi.fn()
  const LocalModels = {
    availability: async () => ({ available: true, osSupported: true }),
    generate: mock,
    deviceState: vi.fn(),
    transcriptTracks: vi.fn(),
  }
  globalThis.optionalModules = { ...globalThis.optionalModules, LocalModels }
  return mock
})
beforeAll(openLibrary)

const chapters = ['one', 'two', 'three'].map((name) => `${name}.xhtml`)
const fileOf = (bookUuid: string, href: string) => getLocalBookExtractedUrl(bookUuid, 'ebook') + href
async function addBook(bookUuid: string, hrefs = chapters) {
  await addBooks({ [bookUuid]: { ebook: 'DOWNLOADED' } })
  const readingOrder = hrefs.map((href) => ({ href, type: 'application/xhtml+xml' }))
  const manifest = JSON.stringify({ metadata: { title: '', language: 'en' }, readingOrder })
  await db.updateTable('ebook').set({ manifest }).where('bookUuid', '=', bookUuid).execute()
  for (const href of hrefs)
    await lecternNarration.writeText(fileOf(bookUuid, href), '<p>“Who goes there?” asked Anna.</p>')
}

test('a chapter that can’t be read is analysed when it can, and another book waits', async () => {
  await addBook('torn')
  await addBook('next')
  const answer = { text: 'Q1 | Anna | female', refused: false }
  generate.mockImplementation(async () => {
    // The book's download goes while its first chapter is analysed
    for (const href of chapters.slice(1)) await files.deleteAsync(fileOf('torn', href), { idempotent: true })
    return answer
  })
  const running = startAnalysis('torn')
  expect([analyzedBefore('next'), analyzedBefore('torn')]).toEqual(['torn', null])
  await running
  expect(analysisRun('torn')).toMatchObject({ status: 'failed', error: expect.stringMatching(/Download/) })
  expect((await loadAnalysis('torn'))?.chapters).toEqual(['one.xhtml'])

  generate.mockResolvedValue(answer)
  for (const href of chapters) await lecternNarration.writeText(fileOf('torn', href), '<p>“Anna!”</p>')
  await startAnalysis('torn')
  expect(analysisRun('torn')).toMatchObject({ status: 'done', chaptersDone: 3 })

  const { quotes } = (await loadAnalysis('torn'))!
  // As after a power cut
  await lecternNarration.writeText(fileOf('torn', 'two.xhtml'), '')
  await startAnalysis('torn')
  expect((await loadAnalysis('torn'))?.quotes).toEqual(quotes)
})

test('a book that waited is analysed next; of a replaced ebook the changed chapters are, and picked voices stay', async () => {
  for (const uuid of ['first', 'second']) await addBook(uuid)
  generate.mockResolvedValue({ text: 'Q1 | Anna | female', refused: false })
  const running = startAnalysis('first')
  await startAnalysis('second')
  const kept = await getKeptBooks('limit', [])
  expect(['first', 'second'].map((uuid) => kept.get(uuid))).toEqual(['atWork', 'atWork'])
  await running
  await expect.poll(() => analysisRun('second')).toMatchObject({ status: 'done', chaptersDone: 3 })
  const { speakers, ...analysis } = (await loadAnalysis('second'))!
  const voiceIds = { kokoro: 'af_heart' }
  await saveAnalysis({ ...analysis, speakers: [{ ...speakers[0]!, voiceIds }] })

  generate.mockClear().mockResolvedValue({ text: 'Q1 | Olga | female', refused: false })
  for (const [words, lines] of [
    ['“Not me,” said Olga.', [2, 1]],
    // Olga had no voice of her own
    ['Nobody spoke.', [2]],
  ] as const) {
    await lecternNarration.writeText(fileOf('second', 'two.xhtml'), `<p>${words}</p>`)
    await startAnalysis('second')
    const found = (await loadAnalysis('second'))!
    expect(found.speakers.map((speaker) => speaker.lines)).toEqual(lines)
    expect(found.speakers[0]).toMatchObject({ name: 'Anna', voiceIds })
  }
  expect(generate).toHaveBeenCalledTimes(1)
})

test('what a full disk kept from being saved is analysed again once there is room', async () => {
  await addBook('crowded')
  generate.mockResolvedValue({ text: 'Q1 | Anna | female', refused: false })
  const cast = castFileOf('crowded')
  let saved = 0
  onTestFinished(() => interceptDeviceCalls())
  interceptDeviceCalls((call, [uri]) => {
    if (call === 'narration.writeText' && uri === cast && ++saved === chapters.length)
      throw new Error('ENOSPC: no space left on device')
  })
  await startAnalysis('crowded')
  expect(analysisRun('crowded')).toMatchObject({ status: 'failed', error: DISK_FULL_MESSAGE })
  await startAnalysis('crowded')
  expect(analysisRun('crowded')).toMatchObject({ status: 'done' })
  expect(JSON.parse(await files.readText(cast))).toMatchObject({ chapters })
})

test('a book that is deleted while it is analysed leaves no cast', async () => {
  await addBook('deleted')
  const { deleteBook } = bookDownloadEndpoints.endpoints
  generate.mockImplementation(async () => {
    await store.dispatch(deleteBook.initiate({ bookUuid: 'deleted', deleteRecord: true })).unwrap()
    return { text: 'Q1 | Anna | female', refused: false }
  })
  await startAnalysis('deleted')
  expect(await files.exists(castFileOf('deleted'))).toBe(false)
})

test('linked copies share a cast, which stays when the copy goes for which it was made', async () => {
  setLinkingMode(true)
  for (const uuid of ['old edition', 'new edition']) await addBook(uuid)
  // From before they were linked
  await saveAnalysis(emptyAnalysis('new edition', 3))
  await linkBooks('old edition', 'new edition')
  const setBytes = (uuid: string, downloadedBytes: number) =>
    db.updateTable('ebook').set({ downloadedBytes }).where('bookUuid', '=', uuid).execute()
  await setBytes('old edition', 500)
  await setBytes('new edition', 600)
  generate.mockResolvedValue({ text: 'Q1 | Anna | female', refused: false })
  await saveAnalysis({ ...emptyAnalysis('old edition', 3), updatedAt: 1 })
  await startAnalysis('old edition')
  const { speakers, ...analysis } = (await loadAnalysis('new edition'))!
  const voiceIds = { kokoro: 'af_heart' }
  await saveAnalysis({ ...analysis, speakers: [{ ...speakers[0]!, voiceIds }], updatedAt: Date.now() })
  expect((await loadAnalysis('old edition'))?.speakers).toMatchObject([{ name: 'Anna', voiceIds }])

  const { deleteBook } = bookDownloadEndpoints.endpoints
  await store.dispatch(deleteBook.initiate({ bookUuid: 'old edition', deleteRecord: true })).unwrap()
  expect(await files.exists(castFileOf('old edition'))).toBe(false)
  expect((await loadAnalysis('new edition'))?.speakers).toMatchObject([{ name: 'Anna', voiceIds }])
  await removeAnalysis('new edition')
  expect(await loadAnalysis('new edition')).toBeNull()
})

test('a copy with other chapters is analysed once, however often the reader switches between the two', async () => {
  setLinkingMode(true)
  await addBook('scan')
  await addBook('store', ['part1.xhtml', 'part2.xhtml'])
  await linkBooks('scan', 'store')
  generate.mockClear().mockResolvedValue({ text: 'Q1 | Anna | female', refused: false })
  for (const [bookUuid, total, asked] of [
    ['scan', 3, 3],
    ['store', 2, 5],
    ['scan', 3, 5],
    ['store', 2, 5],
  ] as const) {
    await startAnalysis(bookUuid)
    expect(analysisRun(bookUuid)).toMatchObject({ status: 'done', chaptersDone: total })
    expect(await loadAnalysis(bookUuid)).toMatchObject({
      chapters: { length: total },
      chaptersTotal: total,
      speakers: [{ name: 'Anna', lines: asked }],
    })
    expect(generate).toHaveBeenCalledTimes(asked)
  }
})
