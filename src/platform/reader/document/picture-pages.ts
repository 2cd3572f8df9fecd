import { setPageSize } from '#app/platform/reader/layout/page-size.ts'
import type { Chapter } from '#host/publications/manifest.ts'
import type { BookFiles } from './book-files.ts'
import type { ObjectUrls } from './object-urls.ts'
import { parse } from './parsing.ts'
import { xhtml } from './sanitize.ts'

/* Pages around chapters that are a picture or a drawing: alone in a frame, neither could be laid out. */

export function createPage(...content: (Node | string)[]): Document {
  const page = document.implementation.createDocument(xhtml, 'html')
  const body = page.createElementNS(xhtml, 'body')
  page.documentElement.append(page.createElementNS(xhtml, 'head'), body)
  body.append(...content.map((one) => (typeof one === 'string' ? one : page.importNode(one, true))))
  return page
}

/** The style sheets that an SVG file names in front of its root element. */
const styleSheetsOf = (drawing: Document) =>
  [...drawing.childNodes].flatMap((node) => {
    const link = node instanceof ProcessingInstruction && /href\s*=\s*["']([^"']+)/.exec(node.data)?.[1]
    return node.nodeName === 'xml-stylesheet' && link ? [link] : []
  })

export function createSvgPage(markup: string, fixed: boolean): Document {
  const drawing = parse(markup, 'image/svg+xml')
  const root = drawing.documentElement
  const viewBox = (root.getAttribute('viewBox') ?? '')
    .trim()
    .split(/[\s,]+/)
    .map(Number)
  const width = viewBox[2] || parseFloat(root.getAttribute('width') ?? '')
  const height = viewBox[3] || parseFloat(root.getAttribute('height') ?? '')
  const page = createPage(root)
  const svg = page.body.firstElementChild as SVGElement
  svg.setAttribute('style', `display:block;${svg.getAttribute('style') ?? ''}`)
  for (const link of styleSheetsOf(drawing)) {
    const sheet = page.createElementNS(xhtml, 'link')
    sheet.setAttribute('rel', 'stylesheet')
    sheet.setAttribute('href', link)
    page.head.append(sheet)
  }
  if (width && height) {
    setPageSize(page, { width, height })
    if (fixed) {
      svg.setAttribute('width', String(width))
      svg.setAttribute('height', String(height))
    }
  }
  return page
}

export async function createPicturePage(
  chapter: Chapter,
  files: BookFiles,
  urls: ObjectUrls,
): Promise<Document> {
  const picture = new Image()
  picture.src = urls.create(new Blob([await files.blob(chapter.href)], { type: chapter.type }))
  await picture.decode().catch(() => {})
  const page = createPage(picture)
  page.body.firstElementChild!.setAttribute('alt', chapter.title ?? '')
  if (picture.naturalWidth) setPageSize(page, { width: picture.naturalWidth, height: picture.naturalHeight })
  return page
}
