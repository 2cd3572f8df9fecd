/*
 * Lets a test drive one read-aloud job and book merges against the peer's shared state. Its routes
 * are added through `peer.api`, so they need a token. The job is a single object that the routes
 * change in place and the test receives, so both sides see the same progress. Publishing and
 * merging write to `state.books`, so the other book routes show the result at once.
 */
import { randomUUID } from 'node:crypto'
import type { Epub } from '../epub.ts'
import { json } from './base.ts'
import type { BookOrbitPeer, OrbitFile } from './bookorbit.ts'

const named = (files: OrbitFile[], extension: string) =>
  files.map(({ id }) => ({ id, filename: `${id}.${extension}` }))

/** Adds routes to a BookOrbit test server that combine and align books. The test changes `job` to continue a job. */
export function addOrbitAlignment(peer: BookOrbitPeer, readaloud: Epub) {
  const { state } = peer
  state.user.permissions.push('library_generate_read_aloud', 'library_merge_books')
  // Converts the id, because route parameters are strings while request bodies carry numbers.
  // Reads `state.books` anew each time, since a merge replaces the array.
  const bookOf = (id: unknown) => state.books.find((book) => book.id === Number(id))
  const job = {
    id: randomUUID(),
    bookId: 0,
    status: 'queued',
    stage: 'aligning',
    progress: 40,
    canManage: true,
    cancellable: true,
    pausedAt: null as string | null,
    warnings: [],
    decisions: { chapters: {} },
  }
  // Changes the job in place, so the object that the test holds stays the one that `latestJob`
  // reports.
  const change = (fields: object) => json(Object.assign(job, fields))

  peer.api('GET /books/:id/read-aloud', ({ params }) => {
    const book = bookOf(params.id)
    if (!book) return undefined
    const epubFiles = named(
      book.files.filter(({ epub }) => epub),
      'epub',
    )
    const audioFiles = named(
      book.files.filter(({ wav }) => wav),
      'wav',
    )
    // A missing EPUB is reported first: a book with neither format gets `no_epub`, one with only
    // an EPUB `no_audiobook`.
    const reason = epubFiles.length ? (audioFiles.length ? null : 'no_audiobook') : 'no_epub'
    return json({
      eligible: !reason,
      reason,
      workerAvailable: true,
      supportedLanguages: ['en', 'de'],
      epubFiles,
      audioFiles,
      latestJob: job.bookId === book.id ? job : null,
    })
  })
  peer.api('POST /books/:id/read-aloud-jobs', ({ params }) =>
    change({ bookId: Number(params.id), status: 'queued' }),
  )
  peer.api('POST /read-aloud-jobs/:id/pause', () => change({ pausedAt: new Date().toISOString() }))
  peer.api('POST /read-aloud-jobs/:id/resume', () => change({ pausedAt: null, status: 'processing' }))
  peer.api('POST /read-aloud-jobs/:id/resync', (request) =>
    change({ ...request.json<object>(), status: 'queued' }),
  )
  peer.api('POST /read-aloud-jobs/:id/publish', () => {
    // The new file is marked as narrated, so the book's record then offers a media overlay.
    bookOf(job.bookId)?.files.push({ id: 900, epub: readaloud, narrated: true })
    return change({ status: 'completed' })
  })
  peer.api('GET /read-aloud-jobs/:id/report', () =>
    json({
      totals: { matchedSentences: 8, sentences: 10, unalignedTracks: 0 },
      chapters: [
        { href: 'preface.xhtml', title: 'Preface', status: 'not-found', sentenceCount: 2 },
        { href: 'one.xhtml', title: 'One', status: 'aligned', matchedSentenceCount: 8, sentenceCount: 8 },
      ],
    }),
  )

  peer.api('POST /books/merge/preview', () =>
    json({ eligible: true, previewToken: 'seen', files: [{}, {}], warnings: [{ code: 'ISBN_DROPPED' }] }),
  )
  peer.api('POST /books/merge', (request) => {
    const { targetBookId, sourceBookIds } = request.json<{ targetBookId: number; sourceBookIds: number[] }>()
    const source = bookOf(sourceBookIds[0])
    bookOf(targetBookId)?.files.push(...(source?.files ?? []))
    // Compares objects, so an unknown source removes nothing.
    state.books = state.books.filter((book) => book !== source)
    return json({ jobId: 1 })
  })
  peer.api('GET /books/merge/jobs/1', () => json({ status: 'done' }))
  return { job }
}
