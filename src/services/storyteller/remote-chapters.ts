import { attempt } from 'es-toolkit/util'
import { contentOf, directoryOf } from '#app/core/files/zip-reader.ts'
import { spinePaths } from '#app/lib/publication/epub-spine.ts'
import { type Locator, withTotalProgression } from '#app/lib/publication/locator.ts'
import { placesIn } from '#app/lib/publication/places.ts'
import { deviceFetch } from '#app/platform/network.ts'

/* Reads the chapters of an EPUB that is only on the server. Of its archive, just the necessary parts are downloaded. */

/** Contains the directory of an archive with thousands of files. */
const END_BYTES = 256 << 10
/** An entry's name and its other fields, which precede its content. */
const HEADER_BYTES = 4096

async function loadPart(url: string, headers: Record<string, string>, range: string) {
  const response = await deviceFetch(url, { headers: { ...headers, Range: `bytes=${range}` } })
  const [, first] = /^bytes (\d+)-/.exec(response.headers.get('content-range') ?? '') ?? []
  if (response.status === 206 && first)
    return { bytes: new Uint8Array(await response.arrayBuffer()), first: Number(first) }
  // It may be the whole book
  await response.body?.cancel()
  if (response.status >= 500) throw new Error(`Storyteller ${response.status}`)
  return null
}

async function loadPlaces(url: string, headers: Record<string, string>) {
  const end = await loadPart(url, headers, `-${END_BYTES}`)
  const [, listed] = attempt(() => (end ? [...directoryOf(end.bytes, end.first)] : []))
  const paths = await spinePaths(async (path) => {
    const entry = listed?.find(({ name }) => name === path)
    if (!entry) return null
    const { start, packed } = entry
    const part = await loadPart(url, headers, `${start}-${start + HEADER_BYTES + packed}`)
    const [, content] = attempt(() => part && contentOf(part.bytes, { ...entry, start: 0 }))
    return content ? new TextDecoder().decode(content) : null
  })
  if (!paths.length) return null
  const packedSizes = new Map(listed?.map(({ name, packed }) => [name, packed]))
  const readingOrder = paths.map((href) => ({ href, type: 'application/xhtml+xml' }))
  return placesIn({ metadata: { presentation: {} }, readingOrder }, (href) => packedSizes.get(href) ?? 0)
}

const loaded = new Map<string, ReturnType<typeof loadPlaces>>()
/**
 * Returns the place at a fraction of the book, where a download of it would open. Null when the server has no such file
 * or sends it only as a whole. The chapters are loaded once in a run.
 */
export async function remoteLocatorAtFraction(
  fraction: number,
  url: string,
  headers: Record<string, string>,
): Promise<Locator | null> {
  const loading = loaded.get(url) ?? loadPlaces(url, headers)
  loaded.set(url, loading)
  loading.catch(() => loaded.delete(url))
  const places = await loading
  if (!places) return null
  const { chapter, progression } = places.atShare(fraction)
  return withTotalProgression(places.at(chapter, progression), fraction)
}
