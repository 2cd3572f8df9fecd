import { fileAddress, service } from '#app/platform/bridge/device.ts'

/** The device's cache of pictures from servers. */
const cache = service('images')
export const { cachedFile } = cache

type Headers = Record<string, string>
/** By address, the files of pictures that were loaded before: these are shown in the first frame. */
const loadedPictures = new Map<string, string>()
export const clearMemoryCache = (): void => loadedPictures.clear()
export function clearDiskCache(): Promise<void> {
  loadedPictures.clear()
  return cache.clearDiskCache()
}

/** The cache whose size the user can limit, in bytes. Pictures are named by their addresses. */
export const coverCache = {
  setLimit: cache.setLimit,
  trim: cache.trim,
  usage: cache.usage,
  remove(addresses: string[]): Promise<void> {
    for (const address of addresses) loadedPictures.delete(address)
    return cache.remove(addresses)
  },
}

/** True when all of them are there. */
export const prefetch = (addresses: string[], headers: Headers = {}): Promise<boolean> =>
  cache.prefetch(addresses, headers)

/**
 * The address at which an image element can load a picture. Undefined for a server's picture that wasn't loaded yet.
 */
export function knownImageAddress(uri: string): string | undefined {
  if (/^https?:/i.test(uri)) return loadedPictures.get(uri)
  return /^(file|content):/.test(uri) ? fileAddress(uri) : uri
}
/** The same for any picture, which is fetched with these headers if need be. Rejects when there is none. */
export async function imageAddress(uri: string, headers: Headers = {}): Promise<string> {
  const found = knownImageAddress(uri)
  if (found) return found
  const address = fileAddress(await cache.load(uri, headers))
  loadedPictures.set(uri, address)
  return address
}
/**
 * Call this for a picture that couldn't be shown: its file may have been removed from the cache, and is then fetched
 * again.
 */
export const forgetImageAddress = (uri: string): void => void loadedPictures.delete(uri)
