import { fetchWithAuth } from '#app/core/http-authentication.ts'
import { logger } from '#app/core/logging/logger.ts'
import { BOOK_FORMATS } from '#app/database/book-formats.ts'
import type { ServerProvider } from '#app/database/schema.ts'
import { getServers, type Server } from '#app/database/servers/servers.ts'
import { readBasicCredentials, readServerToken } from '#app/features/sources/server-credentials.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { redactLogText } from '#app/lib/errors/redaction.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import { deviceFetch } from '#app/platform/network.ts'
import { findAbsAuth } from '#app/services/audiobookshelf/auth.ts'
import { absGetItem, absGetLibraries, absGetLibraryItems } from '#app/services/audiobookshelf/client.ts'
import { findPlexClient } from '#app/services/plex/account/client.ts'
import { PLEX_METADATA_TYPES } from '#app/services/plex/account/protocol.ts'
import { fieldLines, keysOf } from './payload-lines.ts'

/** Writes each line at once, so that a failure keeps the lines before it. */
type Probe = (server: Server, write: (...lines: string[]) => void) => Promise<void>

const NO_TOKEN = '  no token stored, skipped'

const probePlex: Probe = async (server, write) => {
  const client = await findPlexClient(server)
  if (!client) return write(NO_TOKEN)
  const sections = await client.getLibrarySections()
  const music = sections.filter(({ type }) => type === 'artist')
  write(`  sections: ${sections.length} (music: ${music.length})`)
  const section = music[0] ?? sections[0]
  if (!section) return write('  no library sections')
  const firstOf = async (type: number) =>
    (await client.getLibraryItems(section.key, { type, limit: 1 })).items[0]

  const album = await firstOf(PLEX_METADATA_TYPES.ALBUM)
  if (!album) return write('  album listing returned nothing')
  write(
    `  ALBUM LISTING keys: ${keysOf(album)}`,
    ...fieldLines(4, album, ['guid', 'Guid', 'duration', 'Part', 'leafCount']),
  )
  const detail = await client.getMetadata(album.ratingKey)
  write(`  ALBUM DETAIL keys: ${keysOf(detail)}`, ...fieldLines(4, detail, ['guid', 'Guid', 'duration']))

  const tracks = await client.getAlbumTracks(album.ratingKey)
  write(`  TRACKS: ${tracks.length}`)
  const [track] = tracks
  const media = track?.Media?.[0]
  const part = media?.Part?.[0]
  if (track)
    write(
      `    track keys: ${keysOf(track)}`,
      ...fieldLines(4, track, ['duration', 'Media']),
      `    media keys: ${keysOf(media)}`,
      `    part keys: ${keysOf(part)}`,
      ...fieldLines(6, part, ['size', 'duration', 'container', 'audioCodec', 'bitrate', 'file', 'hash']),
    )

  const listed = await firstOf(PLEX_METADATA_TYPES.TRACK)
  write(
    `  TRACK LISTING keys: ${keysOf(listed)}`,
    ...fieldLines(4, listed, ['Media', 'parentRatingKey']),
    `    listed part keys: ${keysOf(listed?.Media?.[0]?.Part?.[0])}`,
  )
}

const probeAudiobookshelf: Probe = async (server, write) => {
  const auth = await findAbsAuth(server)
  if (!auth) return write(NO_TOKEN)
  const library = (await absGetLibraries(auth)).libraries.find(({ mediaType }) => mediaType === 'book')
  if (!library) return write('  no book library')
  const [item] = (await absGetLibraryItems({ ...auth, libraryId: library.id, limit: 1, page: 0 })).results
  if (!item) return write('  library listing returned nothing')
  write(
    `  LISTING item keys: ${keysOf(item)}`,
    `    media keys: ${keysOf(item.media)}`,
    ...fieldLines(4, item.media, ['duration', 'size']),
    `    metadata keys: ${keysOf(item.media?.metadata)}`,
    ...fieldLines(6, item.media?.metadata, ['isbn', 'asin']),
  )
  const { media } = await absGetItem({ ...auth, itemId: item.id })
  write(
    `  ITEM media keys: ${keysOf(media)}`,
    ...fieldLines(4, media, ['duration', 'size']),
    ...fieldLines(4, media?.metadata, ['isbn', 'asin']),
  )
}

const memberOf = (value: unknown, key: string): unknown => (isRecord(value) ? value[key] : undefined)

function storytellerFormatLines(name: string, format: unknown): string[] {
  const keys = `    ${name}: ${keysOf(format)}`
  if (!isRecord(format)) return [keys]
  const { fingerprint } = format
  return [
    keys,
    ...fieldLines(6, format, ['filepath', 'fileSize', 'file_size', 'duration']),
    `      fingerprint: ${String(fingerprint)} (len ${typeof fingerprint === 'string' ? fingerprint.length : 'n/a'})`,
  ]
}

const probeStoryteller: Probe = async ({ uuid, baseUrl }, write) => {
  const token = await readServerToken(uuid)
  if (!token) return write(NO_TOKEN)
  const response = await deviceFetch(new URL('/api/v2/books', baseUrl).href, {
    headers: { Authorization: `Bearer ${token}` },
  })
  if (!response.ok) return write(`  /books failed: HTTP ${response.status}`)
  const body: unknown = await response.json()
  const books: unknown[] = [body, memberOf(body, 'books')].find(Array.isArray) ?? []
  write(`  /books returned ${books.length}`)
  if (!books.length) return

  const [first] = books
  const raw = (book: unknown, key: string) => JSON.stringify(memberOf(book, key))
  const identified = books.filter((book) => {
    const identifiers = memberOf(book, 'identifiers')
    return Array.isArray(identifiers) ? identifiers.length : identifiers
  })
  write(
    `  book keys: ${keysOf(first)}`,
    ...fieldLines(4, first, ['isbn', 'asin', 'duration', 'publicationDate']),
    `    identifiers RAW: ${raw(first, 'identifiers')}`,
    `    externalData RAW: ${raw(first, 'externalData')}`,
    ...BOOK_FORMATS.flatMap((name) => storytellerFormatLines(name, memberOf(first, name))),
    `    books with non-empty identifiers: ${identified.length}/${books.length}`,
  )
  const [sample] = identified
  if (sample && sample !== first)
    write(
      `    sample identifiers: ${raw(sample, 'identifiers')}`,
      `    sample externalData: ${raw(sample, 'externalData')}`,
    )
}

/** Examines the text itself, because the parser drops the fields that the sync doesn't know yet. */
const probeOpds: Probe = async (server, write) => {
  const address = `${server.baseUrl.replace(/\/$/, '')}/new`
  const response = await fetchWithAuth(address, {}, await readBasicCredentials(server))
  if (!response.ok) return write(`  ${address} failed: HTTP ${response.status}`)
  const body = await response.text()
  const entries = body.match(/<entry>.*?<\/entry>/gs) ?? []
  const tags = new Set(body.match(/(?<=<)[a-z][\w:.-]*/gi))
  const links = entries[0]?.match(/<link[^>]*>/g) ?? []
  write(
    `  ${address}: ${entries.length} entries, ${new TextEncoder().encode(body).length} bytes`,
    `  tag set: ${[...tags].toSorted().join(', ')}`,
    `  dc:identifier present: ${body.includes('<dc:identifier')}`,
    ...links
      .filter((link) => link.includes('acquisition'))
      .map((link) => `  ACQ ${link.replace(/\s+/g, ' ')}`),
    `  acquisition links carrying length=: ${body.split('length="').length - 1}`,
  )
}

const PROBES: Partial<Record<ServerProvider, Probe>> = {
  plex_manual: probePlex,
  audiobookshelf_manual: probeAudiobookshelf,
  storyteller_manual: probeStoryteller,
  opds_manual: probeOpds,
}

/**
 * Removes secrets from a catalog's text. Some catalogs, such as Kavita, have the user's key in their path and repeat it
 * in every link.
 */
function withoutSecrets(text: string, { baseUrl }: Server): string {
  const keys = URL.parse(baseUrl)?.pathname.match(/[^/]{16,}/g) ?? []
  return redactLogText(keys.reduce((rest, key) => rest.replaceAll(key, '•••'), text))
}

async function probeServer(server: Server): Promise<string> {
  const lines = [`\n${server.provider} - ${server.name || server.baseUrl}`]
  const probe = PROBES[server.provider]
  try {
    if (probe) await probe(server, (...more) => void lines.push(...more))
    else lines.push('  no probe for this provider')
  } catch (error) {
    lines.push(`  FAILED: ${syncErrorMessage(error)}`)
  }
  return withoutSecrets(lines.join('\n'), server)
}

/** Requests one item from each server. Logs and returns only which fields the answers contain. */
export async function probeSourcePayloads(): Promise<string> {
  const blocks: string[] = []
  for (const server of await getServers()) blocks.push(await probeServer(server))
  const report = blocks.join('\n')
  logger.info(`[FA20.9 payload probe]${report}`)
  return report
}
