import { type HttpRequest, Upload } from 'tus-js-client'
import { diagnosticLogging, logger } from '#app/core/logging/logger.ts'
import { getServer, type Server } from '#app/database/servers/servers.ts'
import { isLecternCloudServer } from '#app/database/servers/sources.ts'
import { askServerWhereItIs } from '#app/features/sources/health/moved-server.ts'
import { readServerToken } from '#app/features/sources/server-credentials.ts'
import { serversEndpoints } from '#app/features/sources/server-endpoints.ts'
import { files } from '#app/platform/storage/files.ts'
import { lecternCloudTokenAfterRejection } from '#app/services/lectern-cloud/connection.ts'
import { onAction } from '#app/store/listening.ts'
import type { AppDispatch } from '#app/store/types.ts'
import {
  getUploadErrorStatus,
  isSessionRejectedUploadError,
  mayBeReceived,
  shouldRetryUploadError,
} from './errors.ts'
import { ensureUploadFilename, type UploadFile, type UploadKind } from './file-names.ts'
import { createFileSource, fetchHttpStack, keyValueUrlStorage } from './tus-adapters.ts'

const MIB = 2 ** 20
const DEFAULT_CHUNK_BYTES = 8 * MIB
const UPLOAD_RETRY_DELAYS = [0, 2000, 5000, 10_000, 20_000, 30_000]

/** Converts a server's limit, which is in bytes or in mebibytes. */
export function normalizeServerUploadChunkSize(value: number | null | undefined): number {
  if (!value || !Number.isFinite(value)) return DEFAULT_CHUNK_BYTES
  return value < MIB ? Math.max(MIB / 4, Math.floor(value * MIB)) : Math.floor(value)
}

type BookUpload = {
  kind: UploadKind
  file: UploadFile
  /** The book's id on the server. Files with the same id become one book. */
  bookUuid: string
  chunkSizeBytes?: number
  /** The number of files of this kind that the book has. */
  totalFiles?: number
  signal?: AbortSignal
  onProgress?: (bytesUploaded: number, bytesTotal: number) => void
  onRequestLatency?: (ms: number) => void
}

async function sizeOf({ uri, size }: UploadFile): Promise<number> {
  if (size && size > 0) return size
  const found = await files.information(uri)
  if (found.exists && found.size > 0) return found.size
  throw new Error('Unable to determine file size for upload')
}

/** The server may have moved since it named the address of an unfinished upload. */
function atPresentAddress(uploadUrl: string, endpoint: string): string {
  const { pathname, search } = new URL(uploadUrl, endpoint)
  return new URL(pathname + search, endpoint).href
}

/**
 * Uploads one file in chunks. After a cancellation, a failure or a restart it continues where it stopped. Resolves also
 * when only the server can tell whether it has the whole file.
 */
async function uploadFileToBookHost(
  { kind, file, bookUuid, chunkSizeBytes, totalFiles = 1, signal, onProgress, onRequestLatency }: BookUpload,
  server: Server,
  accessToken: string | null,
): Promise<void> {
  const endpoint = new URL('/api/v2/books/upload', server.baseUrl).href
  const filename = ensureUploadFilename(file, kind)
  const size = await sizeOf(file)
  const started = new WeakMap<HttpRequest, number>()
  const chunkSize = chunkSizeBytes || DEFAULT_CHUNK_BYTES
  const { promise, resolve, reject } = Promise.withResolvers<void>()

  // The client requires a file object, but only passes it to our reader
  const upload = new Upload(new Blob(), {
    endpoint,
    metadata: {
      bookUuid,
      filename,
      ...(file.mimeType && { filetype: file.mimeType }),
      ...(totalFiles > 1 && { totalFiles: String(totalFiles) }),
    },
    headers: accessToken ? { Authorization: `Bearer ${accessToken}` } : {},
    // A resumed upload belongs to the book for which it was created, so the book is part of the key
    fingerprint: async () => [server.uuid, bookUuid, filename, size].join('|'),
    fileReader: { openFile: async () => createFileSource(file.uri, size) },
    httpStack: fetchHttpStack,
    urlStorage: keyValueUrlStorage,
    removeFingerprintOnSuccess: true,
    retryDelays: UPLOAD_RETRY_DELAYS,
    chunkSize,
    onProgress(sent, total) {
      if (diagnosticLogging())
        logger.debug(
          `[tus-upload] progress: ${sent}/${total} (${Math.round((sent / total) * 100)}%) file=${filename}`,
        )
      onProgress?.(sent, total)
    },
    onBeforeRequest(request) {
      started.set(request, Date.now())
    },
    onAfterResponse: (request) => onRequestLatency?.(Date.now() - (started.get(request) ?? Date.now())),
    onShouldRetry(error, attempt) {
      const willRetry = shouldRetryUploadError(error)
      logger.warn(
        `[tus-upload] retry #${attempt}: file=${filename} status=${getUploadErrorStatus(error)} willRetry=${willRetry}`,
      )
      return willRetry
    },
    onError(error) {
      if (mayBeReceived(error, { size, chunkSize })) {
        logger.warn(`[tus-upload] a proxy timed out after the last bytes: file=${filename}`)
        return resolve()
      }
      logger.error(`[tus-upload] error: file=${filename}`)
      reject(Object.assign(error, { status: getUploadErrorStatus(error) }))
    },
    onSuccess() {
      logger.warn(`[tus-upload] success: file=${filename}`)
      resolve()
    },
  })

  const [previous] = await upload.findPreviousUploads()
  if (signal?.aborted) throw new Error('Upload canceled')
  if (previous?.uploadUrl)
    upload.resumeFromPreviousUpload({
      ...previous,
      uploadUrl: atPresentAddress(previous.uploadUrl, endpoint),
    })
  const cancel = () => {
    void upload.abort()
    reject(new Error('Upload canceled'))
  }
  signal?.addEventListener('abort', cancel)
  upload.start()
  try {
    await promise
  } finally {
    signal?.removeEventListener('abort', cancel)
  }
}

/**
 * Uploads with the server's stored token. If the hosted service refuses it, requests a new one and tries again. Stops when
 * the server is removed from the app.
 */
export async function uploadWithSessionRenewal(
  dispatch: AppDispatch,
  serverUuid: string,
  upload: BookUpload,
): Promise<void> {
  let token: string | null = null
  const removal = new AbortController()
  const stopListening = onAction(serversEndpoints.endpoints.deleteServer.matchFulfilled, ({ meta }) => {
    if (meta.arg.originalArgs.uuid === serverUuid) removal.abort()
  })
  const signal = AbortSignal.any([removal.signal, ...(upload.signal ? [upload.signal] : [])])
  const send = () =>
    askServerWhereItIs(
      serverUuid,
      async (server) => {
        token = await readServerToken(serverUuid)
        await uploadFileToBookHost({ ...upload, signal }, server, token)
      },
      dispatch,
      signal,
    )
  try {
    await send()
  } catch (error) {
    const renewable = isSessionRejectedUploadError(error) && isLecternCloudServer(await getServer(serverUuid))
    const renewed = renewable && (await lecternCloudTokenAfterRejection(dispatch, token).catch(() => null))
    if (!renewed) throw error
    logger.info('[tus-upload] Lectern Cloud session renewed, retrying')
    await send()
  } finally {
    stopListening()
  }
}
