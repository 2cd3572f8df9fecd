import { uniq } from 'es-toolkit/array'
import { numberOrNull } from '#app/lib/json/loose-json.ts'
import { type BookOrbitClient, post } from '#app/services/bookorbit/client.ts'
import { array, fail, record, records, trimmedOrNull } from '#app/services/bookorbit/validators.ts'

export const MERGE_PERMISSION = 'library_merge_books'
const FOLLOW_MERGE_INTERVAL_MS = 3000
const FOLLOW_MERGE_LIMIT_MS = 1_800_000
const MAX_FAILED_READS = 10
const CANNOT_MERGE = "BookOrbit can't merge these books."

type Texts = Partial<Record<string, string>>
// The server has two spellings of these codes
const OTHERS_LOSE_ACCESS = 'Other people would lose this book, and only a BookOrbit admin can allow that.'
const OTHERS_AFFECTED = "Other people's progress on these books moves with them."
const BLOCKERS: Texts = {
  NOT_FOUND: "BookOrbit can't find one of the books.",
  BOOK_MERGED: 'One of the books was already merged into another.',
  SAME_BOOK: 'These are already the same book.',
  TOO_MANY_BOOKS: "That's too many books for one merge.",
  DIFFERENT_LIBRARIES: 'This BookOrbit is too old to merge books from two libraries.',
  FILE_PER_BOOK_LIBRARY: "One library keeps one file per book, so the files can't share a book.",
  TARGET_NOT_PRESENT: "The ebook's files aren't on the server right now.",
  SOURCE_PROCESSING: 'BookOrbit is still processing one of the books.',
  BOTH_HAVE_AUDIO: 'Both books already have audio.',
  NO_DESTINATION_FOLDER: 'BookOrbit has no folder to put the merged book in.',
  LEGACY_VIRTUAL_FOLDER: "One book is in an older kind of folder BookOrbit can't merge.",
  FOLDER_NOT_WRITABLE: "BookOrbit can't write to the book's folder.",
  LIBRARY_BUSY: 'The library is busy on BookOrbit right now. Try again shortly.',
  BOOK_BUSY: 'One of the books is busy on BookOrbit right now. Try again shortly.',
  PATH_CONFLICT: 'A file with the same name is already where the audio would go.',
  NESTED_BOOK_CONFLICT: 'Another book sits inside one of these folders.',
  PERMISSION_DENIED: "Your BookOrbit account can't merge books in these libraries.",
  INSUFFICIENT_SPACE: "There isn't room on the server to copy the files.",
  FORMAT_NOT_ALLOWED: "The ebook's library doesn't take audiobook files.",
  PATH_EXCLUDED: 'BookOrbit would ignore the files in their new place.',
  LEFTOVER_CONTENT: 'A file would stay behind in the old library and come back on the next scan.',
  READERS_LOSE_ACCESS: OTHERS_LOSE_ACCESS,
  VODUROS_LOSE_ACCESS: OTHERS_LOSE_ACCESS,
}
const WARNINGS: Texts = {
  CROSS_DEVICE_COPY: 'The files are copied to another drive, which takes longer.',
  TARGET_CHANGES_LIBRARY: 'The book moves to another library.',
  OTHER_READERS_AFFECTED: OTHERS_AFFECTED,
  OTHER_VODUROS_AFFECTED: OTHERS_AFFECTED,
  LIBRARY_ACCESS_NARROWS:
    "Some people who can see one library can't see the other, and would lose this book.",
  KOBO_REMOVAL: "Some readers' Kobo devices would lose the book.",
  KOBO_REDELIVERY: 'Kobo devices get the book again.',
  RENAMED_ON_COLLISION: 'A file is renamed because one of the same name is already there.',
  LEFTOVER_FILES: 'Some other files stay in the old folder.',
  HARDLINKED_FILES: 'Files another app also uses are copied, not moved.',
  ISBN_DROPPED: 'One of the ISBNs is dropped.',
}
const JOB_FAILURES: Texts = {
  rolled_back: 'BookOrbit stopped the merge and put everything back.',
  failed: "BookOrbit couldn't finish the merge.",
}

const codesOf = (list: unknown) => records(list ?? []).map(({ code }) => trimmedOrNull(code) ?? '')

export type BookOrbitMergePreview = ReturnType<typeof parseMergePreview>
function parseMergePreview(value: unknown) {
  const preview = record(value)
  const warnings = codesOf(preview.warnings)
  return {
    eligible: preview.eligible === true,
    blockers: uniq(codesOf(preview.blockers).map((code) => BLOCKERS[code] ?? CANNOT_MERGE)),
    warnings: uniq(warnings.flatMap((code) => WARNINGS[code] ?? [])),
    fileCount: array(preview.files ?? []).length,
    changesLibrary: warnings.includes('TARGET_CHANGES_LIBRARY'),
    accessNarrows: warnings.includes('LIBRARY_ACCESS_NARROWS'),
    previewToken: trimmedOrNull(preview.previewToken),
  }
}

export type BookOrbitMergeJob = {
  state: 'running' | 'done' | 'failed'
  error: string | null
  percent: number
}
export function parseMergeJob(value: unknown): BookOrbitMergeJob {
  const job = record(value)
  const status = trimmedOrNull(job.status) ?? ''
  const total = numberOrNull(job.total) ?? 0
  const percent = total > 0 ? Math.round(((numberOrNull(job.processed) ?? 0) / total) * 100) : 0
  const error = JOB_FAILURES[status] ?? null
  if (error) return { state: 'failed', error, percent }
  return { state: status === 'done' || status === 'committed' ? 'done' : 'running', error, percent }
}

/** The source's files move into the target. */
export type MergePair = { targetBookId: number; sourceBookId: number }
const pairBody = ({ targetBookId, sourceBookId }: MergePair) => ({
  targetBookId,
  sourceBookIds: [sourceBookId],
})

export const previewMerge = async (client: BookOrbitClient, pair: MergePair) =>
  parseMergePreview(await client.json('/books/merge/preview', post(pairBody(pair))))

/** Requests a new preview first, because its token expires. Returns the job's id. */
export async function startMerge(client: BookOrbitClient, pair: MergePair): Promise<number> {
  const { eligible, previewToken, blockers, accessNarrows } = await previewMerge(client, pair)
  if (!eligible || !previewToken) fail(blockers[0] ?? CANNOT_MERGE)
  const body = { ...pairBody(pair), previewToken, ...(accessNarrows && { acknowledgeAccessLoss: true }) }
  const { jobId } = record(await client.json('/books/merge', post(body)))
  return numberOrNull(jobId) ?? fail("BookOrbit didn't start the merge.")
}

export const mergeJob = async (client: BookOrbitClient, jobId: number) =>
  parseMergeJob(await client.json(`/books/merge/jobs/${jobId}`))

/** Polls a job until it ends, can't be read any more ("lost") or has run for too long ("running"). */
export async function followMergeJob({
  read,
  wait,
  now,
}: {
  read: () => Promise<BookOrbitMergeJob>
  wait: (ms: number) => Promise<void>
  now: () => number
}): Promise<BookOrbitMergeJob['state'] | 'lost'> {
  const startedAt = now()
  let failedReads = 0
  for (;;) {
    const job = await read().catch(() => null)
    failedReads = job ? 0 : failedReads + 1
    if (job && job.state !== 'running') return job.state
    if (failedReads >= MAX_FAILED_READS) return 'lost'
    if (now() - startedAt >= FOLLOW_MERGE_LIMIT_MS) return 'running'
    await wait(FOLLOW_MERGE_INTERVAL_MS)
  }
}
