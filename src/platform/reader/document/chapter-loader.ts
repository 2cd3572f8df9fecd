import { followLink } from '#app/lib/publication/hrefs.ts'
import { pageSize, setPageSize } from '#app/platform/reader/layout/page-size.ts'
import type { Chapter, OpenPublication, Resource } from '#host/publications/manifest.ts'
import type { BookFiles } from './book-files.ts'
import { shownShare } from './chapter-text.ts'
import { createFileEmbedder } from './embedded-files.ts'
import { hyphenate } from './hyphenation.ts'
import { splitLongParagraphs } from './long-paragraphs.ts'
import { expandFences } from './math-fences.ts'
import { ObjectUrls } from './object-urls.ts'
import { parseChapter, serialize } from './parsing.ts'
import { createPage, createPicturePage, createSvgPage } from './picture-pages.ts'
import {
  type InnerDocument,
  notice,
  showInnerDocument,
  takeOutInnerDocuments,
  addMissingScriptNotice,
  replaceRemoteMedia,
} from './placeholders.ts'
import { clean } from './sanitize.ts'

/** In characters of markup, about 2,000 pages. Laying out more takes minutes. */
const LONGEST_CHAPTER = 5_000_000

export type LoadedChapter = {
  content: Document
  /** Returns the address of the content as a file, which fixed pages need. */
  address: () => string
  release: () => void
}
export type ChapterLoader = ReturnType<typeof chapterLoader>
/** `isInner` is true for a document within another one, which doesn't show further ones. */
type Showing = { fixed: boolean; urls: ObjectUrls; isInner?: boolean }

/** Reads the chapters of a book as documents that a frame can show: cleaned, and with all their files embedded. */
export function chapterLoader(book: OpenPublication, files: BookFiles) {
  const { readingOrder, resources, metadata } = book.manifest
  const language = [metadata.language ?? ''].flat()[0] ?? ''
  const listed = new Map<string, Resource>(
    [...resources, ...readingOrder].map((resource) => [resource.href, resource]),
  )
  const embedder = createFileEmbedder(listed, files)

  /** Returns the size of a fixed page that doesn't specify one: that of its picture, or for text that of the window. */
  const defaultPageSize = (chapter: Document) =>
    metadata.presentation.viewport ??
    (chapter.querySelector('img, svg') ? undefined : { width: innerWidth, height: innerHeight })

  async function read(chapter: Chapter, showing: Showing): Promise<Document> {
    const { href, type } = chapter
    if (chapter.protected)
      return createPage(
        notice('This book is protected. Only the app of the shop that sold it can show this page.'),
      )
    if (files.find(href) === undefined) return createPage(notice('This chapter is missing from the book.'))
    if (type === 'image/svg+xml') {
      const page = createSvgPage(await files.text(href), showing.fixed)
      clean(page)
      await embedder.embed(page, href, showing.urls)
      return page
    }
    if (type.startsWith('image/')) return createPicturePage(chapter, files, showing.urls)
    if (!/html|xml|^text\//.test(type))
      return createPage(notice(`This part of the book (${type}) can't be shown here.`))
    const markup = await files.text(href)
    return markup.trim() ? readMarkup(markup, chapter, showing) : createPage(notice('This chapter is empty.'))
  }

  async function readMarkup(markup: string, { href, type }: Resource, showing: Showing): Promise<Document> {
    const { fixed, urls, isInner = false } = showing
    const isTooLong = markup.length > LONGEST_CHAPTER
    const { chapter, damaged } = isTooLong
      ? parseChapter(markup.slice(0, LONGEST_CHAPTER), 'text/html')
      : parseChapter(markup, type)
    if (isTooLong) {
      chapter.body.append(notice('This chapter is too long to be shown whole.', chapter))
      chapter.body.setAttribute(shownShare, String(LONGEST_CHAPTER / markup.length))
    }
    const innerDocuments = isInner ? [] : takeOutInnerDocuments(chapter, fixed)
    const isScripted = chapter.querySelector('script') !== null
    clean(chapter)
    expandFences(chapter)
    replaceRemoteMedia(chapter, fixed)
    if (fixed) setPageSize(chapter, pageSize(chapter) ?? defaultPageSize(chapter))
    else {
      await hyphenate(chapter, language)
      if (chapter.body) splitLongParagraphs(chapter)
    }
    await embedder.embed(chapter, href, urls)
    await Promise.all(
      innerDocuments.map((inner) =>
        readInner(inner, href, urls).catch(() =>
          inner.element.append(notice("This part of the page can't be shown.", chapter)),
        ),
      ),
    )
    // A fixed page may consist of only a background
    if (isScripted && !fixed) addMissingScriptNotice(chapter)
    if (damaged) chapter.body?.prepend(notice('This chapter is damaged. Some of it may be missing.', chapter))
    return chapter
  }

  async function readInner(inner: InnerDocument, from: string, urls: ObjectUrls): Promise<void> {
    const showing = { fixed: false, urls, isInner: true }
    if (inner.markup) {
      const content = await readMarkup(inner.markup, { href: from, type: 'text/html' }, showing)
      return showInnerDocument(inner, content, from)
    }
    const file = files.find(followLink(from, inner.link)?.href ?? '')
    if (file === undefined) throw new Error('It is missing.')
    const resource = listed.get(file) ?? { href: file, type: 'application/xhtml+xml' }
    if (file !== from) showInnerDocument(inner, await read(resource, showing), file)
  }

  /** Returns the chapter as it is in the book. It isn't cleaned, so it must never be shown. */
  const original = async (href: string): Promise<Document> =>
    parseChapter(await files.text(href), listed.get(href)?.type ?? 'application/xhtml+xml').chapter

  return {
    async load(chapter: Chapter, fixed: boolean): Promise<LoadedChapter> {
      const urls = new ObjectUrls()
      try {
        const content = await read(chapter, { fixed, urls })
        return { content, address: () => urls.create(serialize(content)), release: urls.release }
      } catch (error) {
        urls.release()
        throw error
      }
    },
    original,
    /** Returns a cleaned chapter without its files, to search for something in it. */
    async text(href: string): Promise<Document> {
      const chapter = await original(href)
      clean(chapter)
      return chapter
    },
    close: embedder.release,
  }
}
