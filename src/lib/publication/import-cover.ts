import { extensionOf, lastSegmentOf, normalizeMimeType } from '#app/lib/files/file-extensions.ts'

type Resource = { href: string; type?: string; rel?: string | readonly string[] }

const imageTypes = new Map([
  ['image/jpeg', '.jpg'],
  ['image/jpg', '.jpg'],
  ['image/pjpeg', '.jpg'],
  ['image/png', '.png'],
  ['image/gif', '.gif'],
  ['image/webp', '.webp'],
  ['image/svg+xml', '.svg'],
  ['image/avif', '.avif'],
  ['image/heic', '.heic'],
  ['image/bmp', '.bmp'],
])
const imageExtensions = new Set(['.jpeg', ...imageTypes.values()])

function importCoverExtension({ href, type }: Resource): string | null {
  const own = extensionOf(href)
  return own && imageExtensions.has(own) ? own : (imageTypes.get(normalizeMimeType(type)) ?? null)
}

/** The image that the book declares as its cover, else the first that is named like one. */
export function pickImportCover(resources: readonly Resource[] = []): { href: string; ext: string } | null {
  const declared = resources.filter(({ rel }) => [rel].flat().includes('cover'))
  const named = resources.filter(({ href }) => /^cover/i.test(lastSegmentOf(href)))
  for (const resource of [...declared, ...named]) {
    const ext = importCoverExtension(resource)
    if (ext) return { href: resource.href, ext }
  }
  return null
}
