import { attempt } from 'es-toolkit/util'
import { contentOf, directoryOf } from '#app/core/files/zip-reader.ts'
import { spinePaths } from '#app/lib/publication/epub-spine.ts'
import type { Resource } from '#app/lib/publication/locator-fractions.ts'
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

async function loadChapters(url: string, headers: Record<string, string>): Promise<Resource[]> {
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
  return paths.map((href) => ({ href, type: 'application/xhtml+xml' }))
}

const loaded = new Map<string, Promise<Resource[]>>()
/** Loads them once in a run. Empty when the server has no such file or sends it only as a whole. */
export function loadRemoteChapters(url: string, headers: Record<string, string>): Promise<Resource[]> {
  const chapters = loaded.get(url) ?? loadChapters(url, headers)
  loaded.set(url, chapters)
  chapters.catch(() => loaded.delete(url))
  return chapters
}
