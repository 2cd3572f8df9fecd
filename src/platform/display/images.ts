import { fileAddress, service } from '#app/platform/bridge/device.ts'

/** Pictures from servers are kept on the device under their addresses. */
const cache = service('images')
export const { cachedFile } = cache

type Headers = Record<string, string>
/** Where the files of pictures are that were asked for before: they show in the first frame. */
const known = new Map<string, string>()
export const clearMemoryCache = (): void => known.clear()
export function clearDiskCache(): Promise<void> {
  known.clear()
  return cache.clearDiskCache()
}

/** What a setting can limit: sizes are in bytes, pictures are named by their addresses. */
export const coverCache = {
  setLimit: cache.setLimit,
  trim: cache.trim,
  usage: cache.usage,
  remove(addresses: string[]): Promise<void> {
    for (const address of addresses) known.delete(address)
    return cache.remove(addresses)
  },
}

/** True when all of them are there. */
export const prefetch = (addresses: string[], headers: Headers = {}): Promise<boolean> =>
  cache.prefetch(addresses, headers)

/** What an image element can load at once; undefined for a server's picture that nobody has asked for yet. */
export function knownImageAddress(uri: string): string | undefined {
  if (/^https?:/i.test(uri)) return known.get(uri)
  return /^(file|content):/.test(uri) ? fileAddress(uri) : uri
}
/** The same for any picture, fetched with these headers if need be. Fails when there is none. */
export async function imageAddress(uri: string, headers: Headers = {}): Promise<string> {
  const found = knownImageAddress(uri)
  if (found) return found
  const address = fileAddress(await cache.load(uri, headers))
  known.set(uri, address)
  return address
}
/** For a picture that could not be shown: its file may have made room for others, so it is worth another try. */
export const forgetImageAddress = (uri: string): void => void known.delete(uri)
