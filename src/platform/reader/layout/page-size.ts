import { xhtml } from '#app/platform/reader/document/sanitize.ts'

export type Size = { width: number; height: number }

const wanted = (content: string, side: 'width' | 'height'): number | undefined => {
  const found = new RegExp(`(?:^|[\\s,;])${side}[\\s="']*(device-${side}|[\\d.]+)`, 'i').exec(content)
  if (!found) return
  if (found[1]!.toLowerCase().startsWith('device')) return side === 'width' ? innerWidth : innerHeight
  return parseFloat(found[1]!)
}
/** The size in the content of a viewport tag. Books write it in many wrong ways: the first usable value counts. */
export function readPageSize(content: string): Size | undefined {
  const width = wanted(content, 'width')
  const height = wanted(content, 'height')
  return width && height ? { width, height } : undefined
}
const viewports = (page: Document) => [...page.querySelectorAll('meta[name="viewport" i]')]

export const pageSize = (page: Document): Size | undefined =>
  viewports(page)
    .map((viewport) => readPageSize(viewport.getAttribute('content') ?? ''))
    .find(Boolean)

export function setPageSize(page: Document, size: Size | undefined): void {
  for (const old of viewports(page)) old.remove()
  if (!size || !page.head) return
  const viewport = page.createElementNS(xhtml, 'meta')
  viewport.setAttribute('name', 'viewport')
  viewport.setAttribute('content', `width=${size.width},height=${size.height}`)
  page.head.append(viewport)
}
