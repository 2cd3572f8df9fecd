import { difference, union, without } from 'es-toolkit/array'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { coverFormatsOf, coverFormPart, coversFor } from '#app/features/metadata/covers.ts'
import {
  BASE_FIELDS,
  changeTest,
  checkedDate,
  DEFAULT_LABELS,
  makeDraft,
  type MetadataDraft,
  type MetadataEditAdapter,
  namedSeries,
  requireTitle,
  splitNames,
  joinNames,
  trimmedOrNull,
  YEAR_OR_DATE,
} from '#app/features/metadata/draft.ts'
import { readSavedBook } from '#app/features/metadata/save-errors.ts'
import { withBody } from '#app/services/bookorbit/client.ts'
import { hasStatus } from '#app/services/bookorbit/errors.ts'
import type { BookOrbitBook } from '#app/services/bookorbit/records.ts'
import { bookOrbitClient } from '#app/services/bookorbit/session.ts'
import type { MetadataSource } from '#app/services/providers.ts'
import { bookOrbitEditAllowed, refreshBookOrbitBook } from './details.ts'
import { discoverBookOrbitLibraries } from './discovery.ts'
import { bookOrbitSeries, canEditLibrary, fileKind } from './mapping.ts'
import { requestOrbitBook } from './present-book.ts'

const NOT_ALLOWED = 'Your account cannot edit metadata in this library.'
/** The fields to lock for an edited key. Keys that aren't listed lock the field with the same name. */
const LOCKS_OF_KEY: Record<string, string[]> = {
  audioMetadata: ['narrators'],
  seriesMemberships: ['seriesName', 'seriesIndex'],
  publishedDate: [],
}
const COVER_SLOTS = {
  ebook: { medium: 'ebook', lock: 'cover' },
  audiobook: { medium: 'audio', lock: 'audioCover' },
}

const COVER_LOCKS = Object.values(COVER_SLOTS).map(({ lock }) => lock)

type Patch = (body: { metadata?: Record<string, unknown>; lockedFields: string[] }) => Promise<unknown>
/** Releases before late 2026 accept a series' position only as a number, and have one cover for both formats. */
const withOlderForm =
  (patch: Patch): Patch =>
  async (body) => {
    const { metadata, lockedFields } = body
    const series = metadata?.seriesMemberships as { seriesIndex: string | null }[] | undefined
    const locksAudioCover = lockedFields.includes('audioCover')
    try {
      return await patch(body)
    } catch (error) {
      if (!hasStatus(error, 400) || !(series || locksAudioCover)) throw error
      const older = series?.map((one) => ({
        ...one,
        seriesIndex: one.seriesIndex && Number(one.seriesIndex),
      }))
      return patch({
        ...(metadata && { metadata: { ...metadata, ...(older && { seriesMemberships: older }) } }),
        lockedFields: locksAudioCover ? union(without(lockedFields, 'audioCover'), ['cover']) : lockedFields,
      })
    }
  }

const bookOrbitDraft = (remote: BookOrbitBook): MetadataDraft =>
  makeDraft({
    title: remote.title ?? '',
    subtitle: remote.subtitle ?? '',
    authors: joinNames(remote.authors),
    narrators: joinNames(remote.narrators),
    series: bookOrbitSeries(remote),
    description: remote.description ?? '',
    language: remote.language ?? '',
    publicationDate: remote.publishedDate ?? String(remote.publishedYear ?? ''),
    tags: joinNames(remote.tags),
    publisher: remote.publisher ?? '',
    identifiers: { 'isbn-13': remote.isbn13 ?? '' },
  })

/** Throws an `InvalidDraftError`. */
export function bookOrbitMetadataPatch(
  original: MetadataDraft,
  draft: MetadataDraft,
): Record<string, unknown> {
  const changed = changeTest(original, draft)
  const patch: Record<string, unknown> = {}
  if (changed('title')) patch.title = requireTitle(draft.title)
  for (const field of ['subtitle', 'description', 'language', 'publisher'] as const)
    if (changed(field)) patch[field] = trimmedOrNull(draft[field])
  for (const field of ['authors', 'tags'] as const)
    if (changed(field)) patch[field] = splitNames(draft[field])
  if (changed('narrators')) patch.audioMetadata = { narrators: splitNames(draft.narrators) }
  if (changed('series'))
    patch.seriesMemberships = namedSeries(draft.series).map(({ name, position }) => ({
      seriesName: name,
      seriesIndex: position === null ? null : String(position),
    }))
  if (changed('isbn-13')) patch.isbn13 = trimmedOrNull(draft.identifiers['isbn-13'])
  if (changed('publicationDate')) {
    const date = checkedDate(draft.publicationDate, YEAR_OR_DATE, 'Use a year or a date such as 2024-05-17.')
    patch.publishedYear = date ? Number(date.slice(0, 4)) : null
    patch.publishedDate = date?.length === 10 ? date : null
  }
  return patch
}

/** Returns the locked fields after an edit. The server doesn't overwrite them when it refreshes its metadata. */
export const bookOrbitLocksAfterEdit = (locked: readonly string[], patch: object): string[] =>
  union(
    locked,
    Object.keys(patch).flatMap((key) => LOCKS_OF_KEY[key] ?? [key]),
  )

function remoteCoverFormats({ files }: BookOrbitBook) {
  const kinds = new Set(files.map(fileKind))
  return coverFormatsOf({
    ebook: kinds.has('ebook'),
    audiobook: kinds.has('audiobook'),
    readaloud: kinds.has('readaloud'),
  })
}

function bookOrbitAdapter(book: EntryBook, serverUuid: string): MetadataEditAdapter {
  const id = Number(book.opdsEntryId)
  /** Checks the rights before each step, because they can change at any time. */
  async function authorize() {
    const client = await bookOrbitClient(serverUuid)
    const [remote, access] = await Promise.all([
      requestOrbitBook(client, serverUuid, id),
      discoverBookOrbitLibraries(serverUuid),
    ])
    if (!canEditLibrary(access, remote.libraryId)) throw new Error(NOT_ALLOWED)
    const patch = withOlderForm((body) =>
      client.json(`/books/${id}/metadata-and-locks`, withBody('PATCH', body)),
    )
    return { client, remote, patch }
  }
  const refresh = () => readSavedBook(serverUuid, () => refreshBookOrbitBook(serverUuid, id))

  return {
    ...DEFAULT_LABELS,
    providerName: 'BookOrbit',
    supports: new Set([...BASE_FIELDS, 'isbn-13']),
    datePlaceholder: '2024 or 2024-05-17',
    dateShape: YEAR_OR_DATE,
    notice:
      'Changes are saved to BookOrbit, and the fields you change stay as you set them when BookOrbit next refreshes its metadata.',
    async load() {
      const { remote } = await authorize()
      const coverFormats = remoteCoverFormats(remote)
      const hasAudio = coverFormats.includes('audiobook')
      return { original: bookOrbitDraft(remote), fileIdentifiers: [], hasAudio, coverFormats }
    },
    async save(original, draft) {
      const metadata = bookOrbitMetadataPatch(original, draft)
      if (!Object.keys(metadata).length) return 'nothing'
      const { remote, patch } = await authorize()
      await patch({ metadata, lockedFields: bookOrbitLocksAfterEdit(remote.lockedFields, metadata) })
      await refresh()
      return 'saved'
    },
    async saveCover(covers) {
      const { client, remote, patch } = await authorize()
      const picked = coversFor(covers, remoteCoverFormats(remote))
      const locks = picked.map(({ format }) => COVER_SLOTS[format].lock)
      async function upload() {
        for (const { format, cover } of picked)
          await client.json(`/books/${id}/cover?medium=${COVER_SLOTS[format].medium}`, {
            method: 'POST',
            form: [['file', coverFormPart(cover)]],
          })
      }
      const lockedFields = union(remote.lockedFields, locks)
      try {
        await upload()
        if (lockedFields.length > remote.lockedFields.length) await patch({ lockedFields })
      } catch (error) {
        // A server may refuse to replace a locked cover, and covers uploaded by this app are locked
        if (!hasStatus(error, 409) || !remote.lockedFields.length) throw error
        await patch({ lockedFields: difference(remote.lockedFields, COVER_LOCKS) })
        await upload().finally(() => patch({ lockedFields }))
      }
      await refresh()
    },
  }
}

export const bookOrbitMetadata: MetadataSource = {
  refreshAccess: ({ uuid }) => discoverBookOrbitLibraries(uuid),
  checkAccess: async (_server, bookUuid) => ({ bookOrbitAllowed: await bookOrbitEditAllowed(bookUuid) }),
  adapter: async (server, book) =>
    (await bookOrbitEditAllowed(book.uuid)) ? bookOrbitAdapter(book, server.uuid) : { error: NOT_ALLOWED },
}
