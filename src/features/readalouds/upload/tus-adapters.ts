import type { FileSource, HttpRequest, HttpStack, PreviousUpload, UrlStorage } from 'tus-js-client'
import { deviceFetch, type DeviceRequest } from '#app/platform/network.ts'
import { files } from '#app/platform/storage/files.ts'
import { keyValues } from '#app/platform/storage/key-value.ts'
import { LocalFileVoduRoror } from './errors.ts'

/* Adapters for the tus client: reading a file, sending HTTP requests, and remembering unfinished uploads. */

async function checkLength(uri: string, length: number): Promise<void> {
  const found = await files.information(uri)
  if (found.size < length)
    throw new Error(found.exists ? 'The file is shorter than expected' : 'The file is gone')
}

/** A chunk only says which bytes it covers: the device reads them when it sends the request. */
export const createFileSource = (uri: string, size: number): FileSource => ({
  size,
  async slice(start, wantedEnd) {
    const end = Math.min(wantedEnd, size)
    if (end <= start) return { value: null, done: true }
    await checkLength(uri, end).catch((error: unknown) => {
      throw new LocalFileVoduRoror(error)
    })
    return { value: { uri, start, size: end - start }, done: end === size }
  },
  close() {},
})

function createRequest(method: string, url: string): HttpRequest {
  const headers: Record<string, string> = {}
  const controller = new AbortController()
  return {
    getMethod: () => method,
    getURL: () => url,
    getHeader: (name) => headers[name],
    setHeader(name, value) {
      headers[name] = value
    },
    // Progress is updated when a request completes
    setProgressHandler() {},
    async send(chunk?: DeviceRequest['fileSlice'] | null) {
      const response = await deviceFetch(url, {
        method,
        headers,
        fileSlice: chunk ?? undefined,
        signal: controller.signal,
      })
      const text = await response.text()
      return {
        getStatus: () => response.status,
        getHeader: (name) => response.headers.get(name) ?? undefined,
        getBody: () => text,
        getUnderlyingObject: () => response,
      }
    },
    abort: async () => controller.abort(),
    getUnderlyingObject: () => controller,
  }
}
export const fetchHttpStack: HttpStack = { createRequest, getName: () => 'FetchHttpStack' }

const ENTRY = 'tus.upload.entry.'
const FINGERPRINT = 'tus.upload.fingerprint.'

const keysWith = async (prefix: string) => (await keyValues.keys()).filter((key) => key.startsWith(prefix))
const readIds = async (key: string): Promise<string[]> => (await keyValues.get(key))?.match(/[^,\s]+/g) ?? []
const readRecords = async (keys: string[]): Promise<PreviousUpload[]> =>
  (await keyValues.getSeveral(keys)).flatMap((text) => {
    try {
      return text ? [JSON.parse(text)] : []
    } catch {
      return []
    }
  })

export const keyValueUrlStorage: UrlStorage = {
  findAllUploads: async () => readRecords(await keysWith(ENTRY)),
  findUploadsByFingerprint: async (fingerprint) =>
    readRecords((await readIds(FINGERPRINT + fingerprint)).map((id) => ENTRY + id)),
  async addUpload(fingerprint, record) {
    const id = `${Date.now()}-${Math.random().toString(36).slice(2)}`
    await keyValues.set(ENTRY + id, JSON.stringify({ ...record, urlStorageKey: id }))
    const key = FINGERPRINT + fingerprint
    await keyValues.set(key, [...(await readIds(key)), id].join(','))
    return id
  },
  async removeUpload(id) {
    for (const key of await keysWith(FINGERPRINT)) {
      const ids = await readIds(key)
      if (!ids.includes(id)) continue
      const left = ids.filter((other) => other !== id)
      await (left.length ? keyValues.set(key, left.join(',')) : keyValues.remove(key))
    }
    await keyValues.remove(ENTRY + id)
  },
}
