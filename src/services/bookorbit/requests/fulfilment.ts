/*
 * Covers an approver's work on one request after its approval: search releases, grab one, follow
 * or cancel the download, then file or discard the import, or fulfil the request with an existing
 * book. Answers are parsed leniently, with null or a readable default for missing details, and
 * entries without the ids needed for later calls are dropped. Most calls go to the admin path of
 * the request. The last function asks the local database, not the server, for books that could
 * fulfil a request.
 */
import { sql } from 'kysely'
import { db } from '#app/database/handles.ts'
import { listOf, numberOrNull } from '#app/lib/json/loose-json.ts'
import { type BookOrbitClient, post } from '#app/services/bookorbit/client.ts'
import { idOrNull, record, records, trimmedOrNull } from '#app/services/bookorbit/validators.ts'
import { ADMIN_PATH } from './api.ts'
import { parseRequest, percentOrZero, type RequestStatus } from './request.ts'

/* Requests with which an approver gets a requested book: find a release, download it, check the import. */

type Wire = Record<string, unknown>
const admin = (id: number, route = '') => `${ADMIN_PATH}/${id}${route}`
/**
 * Blank entries disappear, because `flatMap` flattens the empty list that replaces them.
 */
const trimmedTexts = (value: unknown) => listOf(value).flatMap((entry) => trimmedOrNull(entry) ?? [])

/**
 * A failed request is included, so another release can be tried for it.
 */
export const canGrab = (status: RequestStatus): boolean =>
  ['approved', 'searching', 'failed'].includes(status)

export type DownloadAttempt = NonNullable<ReturnType<typeof parseAttempt>>
/**
 * Returns null for an attempt without an id, since it couldn't be cancelled. The size of the
 * release is preferred to the total of the download.
 */
function parseAttempt(attempt: Wire) {
  const id = idOrNull(attempt.id)
  if (!id) return null
  return {
    id,
    status: trimmedOrNull(attempt.status) ?? 'unknown',
    releaseTitle: trimmedOrNull(attempt.releaseTitle) ?? 'A release',
    sizeBytes: numberOrNull(attempt.releaseSizeBytes) ?? numberOrNull(attempt.totalBytes),
    progressPercent: percentOrZero(attempt.progressPercent),
    clientName: trimmedOrNull(attempt.downloadClientName),
    indexerName: trimmedOrNull(attempt.indexerName),
    automated: attempt.automated === true,
    errorMessage: trimmedOrNull(attempt.errorMessage),
    createdAt: trimmedOrNull(attempt.createdAt),
  }
}

/** Reads a request with the details that lists leave out. */
export async function requestFacts(client: BookOrbitClient, id: number) {
  // One answer is read twice: `parseRequest` takes the fields that lists also have, and `facts`
  // holds the additional ones.
  const answer = record(await client.json(`/book-requests/${id}`))
  // Without a download, an empty record is parsed. It has no id, so `download` becomes null.
  const facts = {
    subtitle: trimmedOrNull(answer.subtitle),
    language: trimmedOrNull(answer.language),
    isbn13: trimmedOrNull(answer.isbn13),
    targetLibraryId: idOrNull(answer.targetLibraryId),
    download: parseAttempt(record(answer.download ?? {})),
  }
  return { request: parseRequest(answer), facts }
}

export const listAttempts = async (client: BookOrbitClient, id: number): Promise<DownloadAttempt[]> =>
  records(await client.json(admin(id, '/attempts'))).flatMap((attempt) => parseAttempt(attempt) ?? [])

export type RequestRelease = NonNullable<ReturnType<typeof parseRelease>>
/**
 * The indexer id and the guid together identify a release when it is grabbed, so a release that
 * lacks one of them is left out.
 */
function parseRelease(release: Wire) {
  const indexerId = idOrNull(release.indexerId)
  const guid = trimmedOrNull(release.guid)
  if (!indexerId || !guid) return null
  // A single `format` wins over the list; formats "epub" and "mobi" are joined to "epub, mobi",
  // and an empty list gives null. Reasons are sorted by points, highest first, with missing points
  // as 0: 5, none and 20 become 20, 5, none. A reason shows its detail, else its code, and is
  // dropped without either.
  return {
    indexerId,
    guid,
    indexerName: trimmedOrNull(release.indexerName) ?? 'A source',
    title: trimmedOrNull(release.title) ?? 'Untitled release',
    sizeBytes: numberOrNull(release.sizeBytes),
    seeders: numberOrNull(release.seeders),
    fileCount: numberOrNull(release.fileCount),
    format: trimmedOrNull(release.format) ?? (trimmedTexts(release.formats).join(', ') || null),
    language: trimmedOrNull(release.language),
    freeleech: release.freeleech === true,
    vipOnly: release.vipOnly === true,
    alreadyGrabbed: release.alreadyGrabbed === true,
    score: numberOrNull(release.score) ?? 0,
    tierName: trimmedOrNull(release.tierName),
    reasons: records(release.reasons ?? [])
      .toSorted((a, b) => (numberOrNull(b.points) ?? 0) - (numberOrNull(a.points) ?? 0))
      .flatMap(({ detail, code }) => trimmedOrNull(detail) ?? trimmedOrNull(code) ?? []),
  }
}

export type ReleaseSearch = ReturnType<typeof parseReleaseSearch>
/**
 * Puts the best score first; releases with equal scores keep the server's order. A source counts
 * as working just when `ok` is literally true, so a missing flag is shown as a failure.
 */
function parseReleaseSearch(value: unknown) {
  const search = record(value)
  return {
    releases: records(search.releases ?? [])
      .flatMap((release) => parseRelease(release) ?? [])
      .toSorted((a, b) => b.score - a.score),
    sources: records(search.indexers ?? []).map(({ indexerName, ok }) => ({
      name: trimmedOrNull(indexerName) ?? 'A source',
      ok: ok === true,
    })),
    enabledSourceCount: numberOrNull(search.enabledIndexerCount) ?? 0,
  }
}

/** Returns the results of the server's last search, or of a new one with `refresh`. */
export const listReleases = async (client: BookOrbitClient, id: number, refresh = false) =>
  parseReleaseSearch(await client.json(admin(id, refresh ? '/releases?refresh=true' : '/releases')))

export async function searchReleases(
  client: BookOrbitClient,
  id: number,
  { title, author }: { title: string; author: string },
) {
  // Blank fields become undefined and are left out of the JSON, so no empty search term is sent.
  // The author is one entry, even if the text contains several names.
  const terms = { title: title.trim() || undefined, authors: author.trim() ? [author.trim()] : undefined }
  return parseReleaseSearch(await client.json(admin(id, '/releases/search'), post(terms)))
}

export type DownloadClient = { id: number; name: string }
export const listDownloadClients = async (client: BookOrbitClient): Promise<DownloadClient[]> =>
  records(await client.json(`${ADMIN_PATH}/download-clients`)).flatMap((entry) => {
    // A client without an id can't be chosen for a grab, so it is dropped.
    const id = idOrNull(entry.id)
    return id ? { id, name: trimmedOrNull(entry.name) ?? 'Download client' } : []
  })

/**
 * Names the release by its indexer and guid. `holdForReview` is sent when true and left out when
 * false, as is `downloadClientId` when no client was chosen.
 */
export const grabRelease = (
  client: BookOrbitClient,
  id: number,
  {
    release,
    downloadClientId,
    holdForReview,
  }: { release: RequestRelease; downloadClientId?: number; holdForReview: boolean },
) =>
  client.json(
    admin(id, '/grab'),
    post({
      indexerId: release.indexerId,
      releaseGuid: release.guid,
      downloadClientId,
      holdForReview: holdForReview || undefined,
    }),
  )

/**
 * Cancels one attempt, not the request, through the path without the admin prefix. The server is
 * told to keep the files.
 */
export const cancelDownload = (client: BookOrbitClient, id: number, attemptId: number) =>
  client.json(`/book-requests/${id}/downloads/${attemptId}/cancel`, post({ deleteFiles: false }))
export const fileImport = (client: BookOrbitClient, id: number) =>
  client.json(admin(id, '/force-file'), post())
export const discardImport = (client: BookOrbitClient, id: number) =>
  client.json(admin(id, '/discard-import'), post())
/**
 * `matchedBookId` is the server's number for the book, which a local match holds as `bookOrbitId`,
 * not the local uuid.
 */
export const fulfillWithBook = (client: BookOrbitClient, id: number, matchedBookId: number) =>
  client.json(admin(id, '/fulfill'), post({ matchedBookId }))
export const deleteRequest = (client: BookOrbitClient, id: number) =>
  client.json(admin(id), { method: 'DELETE' })

export type ImportReview = Awaited<ReturnType<typeof getReview>>
/** Returns the problems that the server found in a download, which it holds back until somebody reviews it. */
export async function getReview(client: BookOrbitClient, id: number) {
  const review = record(await client.json(admin(id, '/review')))
  const verification = record(review.verification ?? {})
  const edition = review.edition ? record(review.edition) : null
  return {
    score: numberOrNull(verification.score),
    threshold: numberOrNull(verification.threshold),
    reason: trimmedOrNull(verification.reason),
    rows: records(verification.rows ?? []).map((row) => ({
      field: trimmedOrNull(row.field) ?? '',
      requested: trimmedOrNull(row.requested),
      imported: trimmedOrNull(row.imported),
      verdict: trimmedOrNull(row.verdict) ?? 'unknown',
    })),
    files: records(review.files ?? []).map((file) => ({
      name: trimmedOrNull(file.fileName) ?? 'A file',
      sizeBytes: numberOrNull(file.fileSize),
      format: trimmedOrNull(file.format),
    })),
    canFile: review.canFile === true,
    heldOnRequest: review.heldOnRequest === true,
    edition: edition && {
      publisher: trimmedOrNull(edition.publisher),
      publishedDate: trimmedOrNull(edition.publishedDate),
      language: trimmedOrNull(edition.language),
      pageCount: numberOrNull(edition.pageCount),
      narrators: trimmedTexts(edition.narrators),
    },
  }
}

export type LocalBookMatch = { uuid: string; bookOrbitId: number; title: string; author: string | null }
/** Returns the server's books in the library that have every word in their title or first author. */
export async function findBookOrbitMatches(serverUuid: string, text: string): Promise<LocalBookMatch[]> {
  // Splitting text with spaces at its ends yields empty words, which are removed. Blank text has
  // to return early, because the query below would be invalid without a condition.
  const words = text.split(/\s+/).filter(Boolean)
  if (!words.length) return []
  // SQLite ignores the case of ASCII letters only, so a word is also searched as it was typed
  const conditions = words.map(
    (word) => sql`(instr(lower(haystack), ${word.toLowerCase()}) or instr(haystack, ${word}))`,
  )
  // The cast gives 0 for an entry id that doesn't start with a number, and `book_orbit_id > 0`
  // drops such books. The author is the alphabetically first one, and `coalesce` is needed because
  // joining a null would make the whole haystack null. Words are matched literally with `instr`,
  // so "%" is no wildcard. For "night sea", both words must occur, in whatever order and also
  // inside longer words. At most 30 books are returned.
  const { rows } = await sql<LocalBookMatch>`select uuid, book_orbit_id, title, author from (
      select *, title || ' ' || coalesce(author, '') as haystack from (
        select uuid, cast(opds_entry_id as integer) as book_orbit_id, title,
          (select min(name) from book_to_creator join creator on creator.uuid = creator_uuid
            where book_uuid = book.uuid and role = 'aut') as author
        from book where server_uuid = ${serverUuid}))
    where book_orbit_id > 0 and ${sql.join(conditions, sql` and `)} order by title limit 30`.execute(db)
  return rows
}
