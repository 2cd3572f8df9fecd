import { onDeviceEvent, service } from './bridge/device.ts'
import { randomUUID } from './random.ts'

const network = service('network')

type DownloadOptions = {
  headers?: Record<string, string>
  /** See `DeviceRequest`. */
  namedBy?: string
}
const headersOf = ({ headers = {} }: DownloadOptions) => Object.entries(headers)

/** Replaces the file once the whole answer has arrived, whatever its status. */
export async function downloadAsync(
  url: string,
  uri: string,
  { signal, ...options }: DownloadOptions & { signal?: AbortSignal } = {},
) {
  signal?.throwIfAborted()
  const id = randomUUID()
  const abort = () => void network.abort(id)
  signal?.addEventListener('abort', abort)
  const { status, headers } = await network
    .downloadAsync({ id, url, uri, headers: headersOf(options), namedBy: options.namedBy })
    .finally(() => signal?.removeEventListener('abort', abort))
  return { status, headers: Object.fromEntries(headers), uri }
}

type Progress = { totalBytesWritten: number; totalBytesExpectedToWrite: number }

/**
 * Downloads straight into a partial file, from `resumeFrom` (decimal text) on. Progress counts this transfer alone.
 * `finished` gives nothing after `cancel`, which leaves the partial file for another time. When the server sends the
 * whole file all the same, or the file has changed there, the status is 200 and the file is whole.
 */
export function resumableDownload(
  url: string,
  uri: string,
  options: DownloadOptions & {
    onProgress?: (progress: Progress) => void
    resumeFrom?: string
    /** By default a full disk deletes the partial file. */
    keepWhenDiskFull?: boolean
  } = {},
) {
  const id = randomUUID()
  const stopListening = onDeviceEvent('downloadProgress', ({ id: of, ...progress }) => {
    if (of === id) options.onProgress?.(progress)
  })
  const finished = network
    .downloadOnwards(
      { id, url, uri, headers: headersOf(options), namedBy: options.namedBy },
      Number(options.resumeFrom ?? 0),
      options.keepWhenDiskFull,
    )
    .then((status) => (status === null ? undefined : { status }))
    .finally(stopListening)
  return { finished, cancel: () => network.abort(id) }
}
