import type { Chapter, OpenPublication, Resource } from '#host/publications/manifest.ts'
import { followLink, type LinkTarget } from '#app/lib/publication/hrefs.ts'
import type { BookFiles } from './book-files.ts'
import { bookStyles } from './book-styles.ts'
import { clean, xhtml, xlink } from './sanitize.ts'
import { cutEndlessLines } from './endless-lines.ts'
import { expandFences } from './math-fences.ts'
import { hyphenate } from './hyphenation.ts'
import { parse, parseChapter, serialize } from './parsing.ts'
import { pageSize, setPageSize } from '#app/platform/reader/layout/page-size.ts'
import {
  notice,
  type Place,
  placesOfDocuments,
  showWithin,
  tellMissingScript,
  tellRemoteMedia,
} from './placeholders.ts'

/** Characters of markup: some 2,000 pages. Laying out more takes minutes. */
const longest = 5_000_000

/** Addresses of what one chapter shows, given back together. */
class Holder {
  readonly #addresses: string[] = []
  /** Of the book's files: an ornament may stand between any two scenes. */
  readonly files = new Map<string, Promise<string>>()
  #released = false
  add(content: Blob): string {
    const address = URL.createObjectURL(content)
    this.#addresses.push(address)
    if (this.#released) URL.revokeObjectURL(address)
    return address
  }
  release = () => {
    this.#released = true
    for (const address of this.#addresses) URL.revokeObjectURL(address)
  }
}
export type LoadedChapter = {
  content: Document
  /** Of the same as a file, for who can only show that. */
  address: () => string
  release: () => void
}
export type ChapterLoader = ReturnType<typeof chapterLoader>

/** No part of it can match in two ways, so a hostile sheet takes no longer than a plain one. */
const cssUrl = /url\(((?:"[^"\n]*"|'[^'\n]*'|[^"'()])*)\)/gi

async function replaceAll(text: string, pattern: RegExp, change: (...found: string[]) => Promise<string>) {
  const found = [...text.matchAll(pattern)]
  const changed = await Promise.all(found.map((match) => change(...match)))
  let next = 0
  return text.replace(pattern, () => changed[next++]!)
}

/** Of a style sheet that is its own address. */
function styleText(link: string): string | undefined {
  const [, base64, text = ''] = /^\s*data:text\/css[^,]*?(;base64)?,([^]*)$/i.exec(link) ?? []
  if (!text) return
  const plain = decodeURIComponent(text)
  return base64 ? new TextDecoder().decode(Uint8Array.fromBase64(plain)) : plain
}

/**
 * Turns the chapters of a book into documents that a frame can show: cleaned, and with everything that they name as an
 * address inside this page, so that a frame has nothing to ask for outside it.
 */
export function chapterLoader(book: OpenPublication, files: BookFiles) {
  const { readingOrder, resources, metadata } = book.manifest
  const language = [metadata.language ?? ''].flat()[0] ?? ''
  const listed = new Map([...resources, ...readingOrder].map((resource) => [resource.href, resource]))
  // Chapters share their styles and fonts, so these stay for as long as the book is open
  const shared = new Holder()
  const styleSheets = new Map<string, Promise<string>>()

  /** The file that a link means, or what stands in for it; none for all that lies outside the book. */
  function fileOf(from: string, link: string): LinkTarget | undefined {
    const target = followLink(from, link)
    const resource = target && listed.get(files.find(target.href) ?? target.href)
    const href = resource?.fallback ?? target?.href
    if (href && files.find(href) !== undefined) return { ...target, href }
  }
  async function addressOf(from: string, link: string, holder: Holder, above?: string[]): Promise<string> {
    if (/^\s*(#|data:image|data:font|data:application\/[\w-]*font|data:audio|data:video)/i.test(link))
      return link
    const { href = '', fragment } = fileOf(from, link) ?? {}
    const type = listed.get(href)?.type ?? ''
    if (type === 'text/css' || /\.css$/i.test(href) || styleText(link) !== undefined)
      return sheetAddress(from, link, holder, above)
    if (!href) return ''
    const loading =
      holder.files.get(href) ??
      files.blob(href).then((content) => holder.add(type ? new Blob([content], { type }) : content))
    holder.files.set(href, loading)
    const address = await loading
    return fragment ? `${address}#${encodeURI(fragment)}` : address
  }
  /** `above`: the style sheets that lead here. */
  async function styles(css: string, from: string, holder: Holder, above: string[] = []) {
    const loaded = await replaceAll(css, cssUrl, async (_, given = '') => {
      const link = given.trim().replace(/^(["'])(.*)\1$/s, '$2')
      const address = await addressOf(from, link, holder, [...above, from]).catch(() => '')
      return `url("${address.replaceAll('"', '%22')}")`
    })
    const complete = await replaceAll(
      loaded,
      /@import\s*("[^"\n]*"|'[^'\n]*')/gi,
      async (_, link = '') =>
        `@import "${await sheetAddress(from, link.slice(1, -1), holder, [...above, from])}"`,
    )
    // written out as HTML, a closing tag in a sheet would end its element
    return bookStyles(complete).replaceAll('</', '<\\/')
  }
  /** Empty where the link leads to none. */
  async function sheetOf(from: string, link: string, holder: Holder, above?: string[]): Promise<string> {
    const own = styleText(link)
    if (own !== undefined) return styles(own, from, holder, above)
    const file = fileOf(from, link)
    return file ? styleSheet(file.href, above) : ''
  }
  const sheetAddress = async (from: string, link: string, holder: Holder, above?: string[]) => {
    const css = await sheetOf(from, link, holder, above)
    return css && holder.add(new Blob([css], { type: 'text/css' }))
  }
  function styleSheet(href: string, above: string[] = []): Promise<string> {
    // two sheets that import each other would wait for each other for ever
    if (above.includes(href)) return Promise.resolve('')
    const loading =
      styleSheets.get(href) ??
      files
        .text(href)
        .then((css) => styles(css, href, shared, above))
        .catch(() => '')
    styleSheets.set(href, loading)
    return loading
  }

  async function fillAddresses(chapter: Document, from: string, holder: Holder) {
    const replace = async (element: Element, name: string, namespace: string | null = null) => {
      const link = element.getAttributeNS(namespace, name)!
      const address = await addressOf(from, link, holder).catch(() => '')
      if (address) element.setAttributeNS(namespace, namespace ? `xlink:${name}` : name, address)
      else element.removeAttributeNS(namespace, name)
    }
    /** A style sheet becomes part of the page, which then has its look from the first moment on. */
    const bringIn = async (link: Element) => {
      const css = await sheetOf(from, link.getAttribute('href') ?? '', holder)
      const isMeant =
        /^(text\/css\b.*)?$/i.test(link.getAttribute('type') ?? '') &&
        !/\balternate\b/i.test(link.getAttribute('rel') ?? '')
      if (!css || !isMeant) return link.remove()
      const sheet = chapter.createElementNS(xhtml, 'style')
      sheet.textContent = css
      for (const name of ['media', 'title'])
        if (link.hasAttribute(name)) sheet.setAttribute(name, link.getAttribute(name)!)
      link.replaceWith(sheet)
    }
    const work: Promise<unknown>[] = []
    for (const element of chapter.querySelectorAll('*')) {
      const name = element.localName.toLowerCase()
      if (name === 'link') {
        work.push(bringIn(element))
        continue
      }
      for (const attribute of ['src', 'poster', 'background'])
        if (element.hasAttribute(attribute)) work.push(replace(element, attribute))
      // links stay as they are: a tap on them is answered by the view
      if (name !== 'a' && name !== 'area') {
        if (element.hasAttribute('href')) work.push(replace(element, 'href'))
        if (element.hasAttributeNS(xlink, 'href')) work.push(replace(element, 'href', xlink))
      }
      const own = element.getAttribute('style')
      if (own) work.push(styles(own, from, holder).then((css) => element.setAttribute('style', css)))
      if (name === 'style')
        work.push(styles(element.textContent, from, holder).then((css) => void (element.textContent = css)))
    }
    await Promise.all(work)
  }

  /** Of a fixed page that doesn't say it: a picture has a size of its own, and text is best read as it is. */
  const sizeWithout = (chapter: Document) =>
    metadata.presentation.viewport ??
    (chapter.querySelector('img, svg') ? undefined : { width: innerWidth, height: innerHeight })

  function page(...content: (Node | string)[]): Document {
    const made = document.implementation.createDocument(xhtml, 'html')
    const body = made.createElementNS(xhtml, 'body')
    made.documentElement.append(made.createElementNS(xhtml, 'head'), body)
    body.append(...content.map((one) => (typeof one === 'string' ? one : made.importNode(one, true))))
    return made
  }
  /** A drawing as a chapter. Alone in a frame it would be no page that can be laid out. */
  function drawingPage(markup: string, fixed: boolean): Document {
    const drawing = parse(markup, 'image/svg+xml')
    const root = drawing.documentElement
    const sheets = [...drawing.childNodes].flatMap((node) => {
      const link = node instanceof ProcessingInstruction && /href\s*=\s*["']([^"']+)/.exec(node.data)?.[1]
      return node.nodeName === 'xml-stylesheet' && link ? [link] : []
    })
    const box = (root.getAttribute('viewBox') ?? '')
      .trim()
      .split(/[\s,]+/)
      .map(Number)
    const width = box[2] || parseFloat(root.getAttribute('width') ?? '')
    const height = box[3] || parseFloat(root.getAttribute('height') ?? '')
    const made = page(root)
    const shown = made.body.firstElementChild as SVGElement
    shown.setAttribute('style', `display:block;${shown.getAttribute('style') ?? ''}`)
    for (const link of sheets) {
      const sheet = made.createElementNS(xhtml, 'link')
      sheet.setAttribute('rel', 'stylesheet')
      sheet.setAttribute('href', link)
      made.head.append(sheet)
    }
    if (width && height) {
      setPageSize(made, { width, height })
      if (fixed) {
        shown.setAttribute('width', String(width))
        shown.setAttribute('height', String(height))
      }
    }
    return made
  }
  async function picturePage(chapter: Chapter, holder: Holder): Promise<Document> {
    const picture = new Image()
    picture.src = holder.add(new Blob([await files.blob(chapter.href)], { type: chapter.type }))
    await picture.decode().catch(() => {})
    const made = page(picture)
    made.body.firstElementChild!.setAttribute('alt', chapter.title ?? '')
    if (picture.naturalWidth)
      setPageSize(made, { width: picture.naturalWidth, height: picture.naturalHeight })
    return made
  }

  /** `isWithin`: a document that another one shows, which shows no further ones. */
  async function read(chapter: Chapter, fixed: boolean, holder: Holder, isWithin = false): Promise<Document> {
    const { href, type } = chapter
    if (chapter.protected)
      return page(notice('This book is protected. Only the app of the shop that sold it can show this page.'))
    if (files.find(href) === undefined) return page(notice('This chapter is missing from the book.'))
    if (type === 'image/svg+xml') {
      const made = drawingPage(await files.text(href), fixed)
      clean(made)
      await fillAddresses(made, href, holder)
      return made
    }
    if (type.startsWith('image/')) return picturePage(chapter, holder)
    if (!/html|xml|^text\//.test(type))
      return page(notice(`This part of the book (${type}) can't be shown here.`))
    const markup = await files.text(href)
    return markup.trim()
      ? readMarkup(markup, chapter, fixed, holder, isWithin)
      : page(notice('This chapter is empty.'))
  }
  async function readMarkup(
    markup: string,
    { href, type }: Resource,
    fixed: boolean,
    holder: Holder,
    isWithin: boolean,
  ): Promise<Document> {
    const tooLong = markup.length > longest
    const { chapter: parsed, damaged } = tooLong
      ? parseChapter(markup.slice(0, longest), 'text/html')
      : parseChapter(markup, type)
    if (tooLong) parsed.body.append(notice('This chapter is too long to be shown whole.', parsed))
    const places = isWithin ? [] : placesOfDocuments(parsed, fixed)
    const isScripted = parsed.querySelector('script') !== null
    clean(parsed)
    expandFences(parsed)
    tellRemoteMedia(parsed, fixed)
    if (fixed) setPageSize(parsed, pageSize(parsed) ?? sizeWithout(parsed))
    else {
      await hyphenate(parsed, language)
      if (parsed.body) cutEndlessLines(parsed)
    }
    await fillAddresses(parsed, href, holder)
    const fill = async (place: Place) => {
      if (place.markup) {
        const inner = await readMarkup(place.markup, { href, type: 'text/html' }, false, holder, true)
        return showWithin(place, inner, href)
      }
      const file = files.find(followLink(href, place.link)?.href ?? '')
      if (file === undefined) throw new Error('It is missing.')
      const inner = listed.get(file) ?? { href: file, type: 'application/xhtml+xml' }
      if (file !== href) showWithin(place, await read(inner, false, holder, true), file)
    }
    const tellUnshown = ({ element }: Place) =>
      element.append(notice("This part of the page can't be shown.", parsed))
    await Promise.all(places.map((place) => fill(place).catch(() => tellUnshown(place))))
    // a fixed page may be all background
    if (isScripted && !fixed) tellMissingScript(parsed)
    if (damaged) parsed.body?.prepend(notice('This chapter is damaged. Some of it may be missing.', parsed))
    return parsed
  }
  /** As it lies in the book: never to be shown. */
  const original = async (href: string): Promise<Document> =>
    parseChapter(await files.text(href), listed.get(href)?.type ?? 'application/xhtml+xml').chapter

  return {
    async load(chapter: Chapter, fixed: boolean): Promise<LoadedChapter> {
      const holder = new Holder()
      try {
        const content = await read(chapter, fixed, holder)
        return { content, address: () => holder.add(serialize(content)), release: holder.release }
      } catch (error) {
        holder.release()
        throw error
      }
    },
    original,
    /** A chapter's text alone, for what is looked up in it but not shown as a page. */
    async text(href: string): Promise<Document> {
      const chapter = await original(href)
      clean(chapter)
      return chapter
    },
    close: shared.release,
  }
}
