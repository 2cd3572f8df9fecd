import { bookOrbitUrl } from '#app/lib/addresses/bookorbit-url.ts'
import { GoneError } from '#app/lib/errors/failure-code.ts'
import { getAudioMimeType, isAudioExtension } from '#app/lib/files/file-extensions.ts'
import { createAudiobookManifest } from '#app/lib/publication/audiobook-profile.ts'
import type { AudiobookManifest } from '#app/lib/publication/manifests.ts'
import type { BookOrbitClient } from '#app/services/bookorbit/client.ts'
import { BookOrbitBookMovedError, hasStatus } from '#app/services/bookorbit/errors.ts'
import {
  fail,
  id,
  isAbsent,
  isMeasure,
  record,
  records,
  string,
  strings,
} from '#app/services/bookorbit/validators.ts'

const SCHEMA = 'bookorbit.audiobook-manifest'
const NO_CLEAR_ORDER = 'BookOrbit returned an empty or ambiguous audio manifest.'

const timing = (value: unknown) =>
  isMeasure(value) ? value : fail('BookOrbit returned invalid media timing.')
const optionalTiming = (value: unknown) => (isAbsent(value) ? null : timing(value))

type Asset = {
  assetId: string
  fileId: number
  format: string
  sequence: number
  durationMs: number | null
  sizeBytes: number | null
}

function parseAssets(value: unknown): Asset[] {
  const assets: Asset[] = []
  for (const asset of records(value)) {
    const assetId = string(asset.assetId)
    const fileId = id(asset.fileId)
    // The id becomes part of a file name
    if (
      !/^[\w-]+$/.test(assetId) ||
      assets.some((other) => other.assetId === assetId || other.fileId === fileId)
    )
      fail('BookOrbit returned duplicate or invalid audio assets.')
    const format = string(asset.format).toLowerCase()
    if (!isAudioExtension(`.${format}`)) fail('This BookOrbit audio format is not supported.')
    assets.push({
      assetId,
      fileId,
      format,
      sequence: timing(asset.sequence),
      durationMs: optionalTiming(asset.durationMs),
      sizeBytes: optionalTiming(asset.sizeBytes),
    })
  }
  // The book's number may belong to an ebook now
  if (!assets.length) throw new GoneError(NO_CLEAR_ORDER)
  if (new Set(assets.map(({ sequence }) => sequence)).size < assets.length) fail(NO_CLEAR_ORDER)
  return assets.toSorted((a, b) => a.sequence - b.sequence)
}

function parseChapter(chapter: Record<string, unknown>, assets: readonly Asset[]) {
  const assetId = string(chapter.assetId)
  const times = {
    startMs: timing(chapter.startMs),
    endMs: timing(chapter.endMs),
    assetOffsetMs: timing(chapter.assetOffsetMs),
  }
  if (!assets.some((asset) => asset.assetId === assetId) || times.endMs < times.startMs)
    fail('BookOrbit returned invalid chapters.')
  return { id: string(chapter.id), title: string(chapter.title), assetId, ...times }
}

export type BookOrbitAudioManifest = ReturnType<typeof parseAudioManifest>
/** Returns the files and chapters in play order. */
function parseAudioManifest(value: unknown, bookId: number) {
  const manifest = record(value)
  const book = record(manifest.book)
  const { schema, schemaVersion } = manifest
  if (schema !== SCHEMA || schemaVersion !== 2)
    fail(
      `This BookOrbit audio manifest is not supported (${String(schema)} version ${String(schemaVersion)}).`,
    )
  if (id(book.id) !== bookId)
    throw new BookOrbitBookMovedError(`asked for book ${bookId}, BookOrbit answered for ${id(book.id)}`)
  const assets = parseAssets(manifest.assets)
  return {
    assets,
    chapters: records(manifest.chapters)
      .map((chapter) => parseChapter(chapter, assets))
      .toSorted((a, b) => a.startMs - b.startMs),
    revision: string(manifest.revision),
    book: {
      id: bookId,
      title: string(book.title),
      authors: strings(book.authors),
      narrators: strings(book.narrators),
    },
    totalDurationMs: timing(manifest.totalDurationMs),
  }
}

export async function audioManifest(
  client: BookOrbitClient,
  bookId: number,
): Promise<BookOrbitAudioManifest> {
  const answer = await client.json(`/audiobooks/${bookId}/manifest`).catch((error: unknown) => {
    throw hasStatus(error, 404, 410)
      ? new BookOrbitBookMovedError(`book ${bookId} answered ${error.status}`)
      : error
  })
  return parseAudioManifest(answer, bookId)
}

export const audioFilename = ({ assetId, format }: Asset): string => `${assetId}.${format}`
export const audioAssetUrl = (baseUrl: string, bookId: number, assetId: string) =>
  bookOrbitUrl(baseUrl, `/audiobooks/${bookId}/assets/${encodeURIComponent(assetId)}/content`)

/** With `local`, the tracks are the downloaded files, else the server's addresses. */
export function readiumAudioManifest(
  baseUrl: string,
  { book, assets, chapters, totalDurationMs }: BookOrbitAudioManifest,
  local: boolean,
): AudiobookManifest {
  const hrefOf = (asset: Asset) =>
    local ? audioFilename(asset) : audioAssetUrl(baseUrl, book.id, asset.assetId)
  const hrefs = new Map(assets.map((asset) => [asset.assetId, hrefOf(asset)]))
  return createAudiobookManifest(
    {
      title: book.title,
      author: book.authors.join(', '),
      narrator: book.narrators.join(', '),
      duration: totalDurationMs / 1000,
    },
    assets.map((asset) => ({
      href: hrefOf(asset),
      type: getAudioMimeType(`part.${asset.format}`),
      duration: (asset.durationMs ?? 0) / 1000,
      title: book.title,
    })),
    chapters.map(({ assetId, assetOffsetMs, title }) => ({
      href: `${hrefs.get(assetId)}#t=${assetOffsetMs / 1000}`,
      title,
    })),
  )
}
