import { TimeoutError } from 'es-toolkit/error'
import { withTimeout } from 'es-toolkit/promise'
import { logger } from '#app/core/logging/logger.ts'
import { openRemotePublication, prepareRemotePublication } from '#app/core/native/native-player.ts'
import { readRow } from '#app/database/read-row.ts'
import { decodeUriOrKeep } from '#app/lib/addresses/decode-uri.ts'
import { withoutTrailingSlashes } from '#app/lib/addresses/trailing-slashes.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import type { PublicationManifest } from '#app/lib/publication/manifests.ts'
import { deviceFetch } from '#app/platform/network.ts'
import { bookOrbitClient } from '#app/services/bookorbit/session.ts'
import { array, record, records, trimmedOrNull } from '#app/services/bookorbit/validators.ts'
import { fileFor } from './mapping.ts'
import { requestOrbitBook } from './present-book.ts'

/*
 * Opens a readaloud that isn't downloaded: the device loads the text files of the EPUB one by one, and the player
 * streams its audio.
 */

export type OrbitStreamRequest = {
  bookUuid: string
  serverUuid: string
  serverBaseUrl: string
  remoteBookId: number
}
type OrbitEpubSource = {
  serverUuid: string
  fileBase: string
  audioBase: string
  fileId: number
  fileSize: number | null
  entries: string[]
}
export type OrbitReadaloudStream = OrbitEpubSource & { epub: PublicationManifest }

export class OrbitStreamTimeoutError extends Error {
  override name = 'OrbitStreamTimeoutError'
  constructor() {
    super('BookOrbit took too long to open the readaloud')
  }
}

const OPEN_TIMEOUT_MS = 30_000
const PROBE_TIMEOUT_MS = 5000
const CONTAINER = 'META-INF/container.xml'

const lookups = new Map<string, Promise<OrbitEpubSource>>()
const prepared = new Set<string>()
const streams = new Map<string, OrbitReadaloudStream>()

const epubRouteBase = (baseUrl: string, bookId: number, kind: 'file' | 'media-overlay/file') =>
  `${withoutTrailingSlashes(baseUrl)}/api/v1/epub/${bookId}/${kind}/`

function epubEntries(value: unknown): string[] {
  const info = record(value)
  const paths = [
    info.containerPath,
    ...records(info.manifest ?? []).map(({ href }) => href),
    ...array(info.optionalFiles ?? []),
  ]
    .map((path) => trimmedOrNull(path)?.replace(/^\/+/, '') ?? '')
    .filter((path) => path && !path.includes('..'))
  return [...new Set([CONTAINER, ...paths])]
}

async function readSource({ serverUuid, remoteBookId }: OrbitStreamRequest): Promise<OrbitEpubSource> {
  const client = await bookOrbitClient(serverUuid)
  const book = await requestOrbitBook(client, serverUuid, remoteBookId)
  const { id: fileId, sizeBytes: fileSize } = fileFor(book, 'readaloud')
  return {
    serverUuid,
    fileBase: epubRouteBase(client.baseUrl, remoteBookId, 'file'),
    audioBase: epubRouteBase(client.baseUrl, remoteBookId, 'media-overlay/file'),
    fileId,
    fileSize,
    entries: epubEntries(await client.json(`/epub/${remoteBookId}/info?fileId=${fileId}`)),
  }
}

/**
 * Cached by address too, because a server can change to another of its addresses during the run. A sync can find the
 * book under another id, or another file in its place.
 */
async function lookupKey({ bookUuid, serverBaseUrl, remoteBookId }: OrbitStreamRequest): Promise<string> {
  const row = await readRow('readaloud', { bookUuid }, 'fileSizeBytes')
  return [bookUuid, serverBaseUrl, remoteBookId, row?.fileSizeBytes].join(' ')
}

async function lookUpSource(request: OrbitStreamRequest): Promise<OrbitEpubSource> {
  const key = await lookupKey(request)
  const lookup =
    lookups.get(key) ??
    readSource(request).catch((error: unknown) => {
      lookups.delete(key)
      throw error
    })
  lookups.set(key, lookup)
  return lookup
}

const remoteBook = (bookUuid: string, { fileBase, fileId, fileSize, entries }: OrbitEpubSource) => ({
  uuid: bookUuid,
  fileBase,
  fileId,
  fileSize,
  entries,
})
const tokenFor = async (serverUuid: string) => (await bookOrbitClient(serverUuid)).accessToken()

/** Loads the text in the background, once for each book, so that it opens quickly. */
export function prepareOrbitReadaloudStream(request: OrbitStreamRequest): void {
  const { bookUuid, serverUuid } = request
  if (prepared.has(bookUuid)) return
  prepared.add(bookUuid)
  lookUpSource(request)
    .then(async (source) =>
      prepareRemotePublication(await tokenFor(serverUuid), remoteBook(bookUuid, source)),
    )
    .catch((error: unknown) => {
      prepared.delete(bookUuid)
      logger.info(`[bookorbit] readaloud prepare skipped: ${syncErrorMessage(error)}`)
    })
}

/** Logs how the server answers for two entries that every EPUB has. */
async function logOpenFailure({ fileBase, fileId, entries }: OrbitEpubSource, token: string, error: unknown) {
  const probe = (entry: string) =>
    deviceFetch(`${fileBase}${entry}?fileId=${fileId}`, {
      headers: { Authorization: `Bearer ${token}` },
      signal: AbortSignal.timeout(PROBE_TIMEOUT_MS),
    }).then(
      ({ status, headers }) => `${entry} ${status} ${headers.get('content-type') ?? ''}`,
      (failure: unknown) => `${entry} failed ${syncErrorMessage(failure)}`,
    )
  const probes = await Promise.all(['mimetype', CONTAINER].map(probe))
  logger.warn(
    `[bookorbit] readaloud stream open failed: ${syncErrorMessage(error)} | entries ${entries.length}, first ${entries.slice(0, 4).join(', ')} | ${probes.join(' | ')}`,
  )
}

/** Opens the book's publication from the server. Opening it again sends no request: the device keeps its text. */
export async function openOrbitReadaloudStream(request: OrbitStreamRequest): Promise<OrbitReadaloudStream> {
  const start = Date.now()
  const source = await lookUpSource(request)
  const token = await tokenFor(request.serverUuid)
  const listed = Date.now()
  const epub = await withTimeout(
    () => openRemotePublication(token, remoteBook(request.bookUuid, source)),
    OPEN_TIMEOUT_MS,
  ).catch(async (error: unknown) => {
    if (error instanceof TimeoutError) throw new OrbitStreamTimeoutError()
    // The file may have been replaced on the server
    lookups.delete(await lookupKey(request))
    await logOpenFailure(source, token, error)
    throw error
  })
  logger.info(
    `[bookorbit] readaloud stream: file list ${listed - start}ms, native open ${Date.now() - listed}ms, ${source.entries.length} entries`,
  )
  const stream = { ...source, epub }
  streams.set(request.bookUuid, stream)
  return stream
}

/** Returns the stream that was opened for a book in this run. */
export const orbitReadaloudStream = (bookUuid: string): OrbitReadaloudStream | null =>
  streams.get(bookUuid) ?? null

export function orbitNarrationUrl(
  { audioBase, fileId }: Pick<OrbitEpubSource, 'audioBase' | 'fileId'>,
  href: string,
): string {
  const segments = href.replace(/^\/+/, '').split('/')
  return `${audioBase}${segments.map((segment) => encodeURIComponent(decodeUriOrKeep(segment))).join('/')}?fileId=${fileId}`
}
