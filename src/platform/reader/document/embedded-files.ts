import { followLink, type LinkTarget } from '#app/lib/publication/hrefs.ts'
import type { Resource } from '#host/publications/manifest.ts'
import type { BookFiles } from './book-files.ts'
import { bookStyles } from './book-styles.ts'
import { ObjectUrls } from './object-urls.ts'
import { xhtml, xlink } from './sanitize.ts'

/** Each part can match in only one way, so that a malicious style sheet can't slow it down. */
const CSS_URL = /url\(((?:"[^"\n]*"|'[^'\n]*'|[^"'()])*)\)/gi
const CSS_IMPORT = /@import\s*("[^"\n]*"|'[^'\n]*')/gi

async function replaceAll(text: string, pattern: RegExp, change: (...found: string[]) => Promise<string>) {
  const found = [...text.matchAll(pattern)]
  const changed = await Promise.all(found.map((match) => change(...match)))
  let next = 0
  return text.replace(pattern, () => changed[next++]!)
}

/** Returns the style sheet in a "data:text/css" address. */
function cssInDataUrl(link: string): string | undefined {
  const [, base64, text = ''] = /^\s*data:text\/css[^,]*?(;base64)?,([^]*)$/i.exec(link) ?? []
  if (!text) return
  const plain = decodeURIComponent(text)
  return base64 ? new TextDecoder().decode(Uint8Array.fromBase64(plain)) : plain
}

/**
 * Replaces the addresses in a book's chapters and style sheets by object URLs of the files that they name, so that a
 * chapter's frame requests nothing from outside this page.
 */
export function createFileEmbedder(listed: ReadonlyMap<string, Resource>, files: BookFiles) {
  /** Chapters share their style sheets and the fonts in them, so these are kept while the book is open. */
  const sharedUrls = new ObjectUrls()
  const styleSheets = new Map<string, Promise<string>>()

  /** Returns the file that a link names, or its fallback. Undefined for addresses outside the book. */
  function fileOf(from: string, link: string): LinkTarget | undefined {
    const target = followLink(from, link)
    const resource = target && listed.get(files.find(target.href) ?? target.href)
    const href = resource?.fallback ?? target?.href
    if (href && files.find(href) !== undefined) return { ...target, href }
  }

  /** `importedBy` contains the style sheets that import this one. */
  async function embedInCss(
    css: string,
    from: string,
    urls: ObjectUrls,
    importedBy: string[] = [],
  ): Promise<string> {
    const importers = [...importedBy, from]
    const withFiles = await replaceAll(css, CSS_URL, async (_, given = '') => {
      const link = given.trim().replace(/^(["'])(.*)\1$/s, '$2')
      const url = await urlOf(from, link, urls, importers).catch(() => '')
      return `url("${url.replaceAll('"', '%22')}")`
    })
    const complete = await replaceAll(
      withFiles,
      CSS_IMPORT,
      async (_, link = '') => `@import "${await styleSheetUrl(from, link.slice(1, -1), urls, importers)}"`,
    )
    // In HTML, a closing tag in a style sheet would end its element
    return bookStyles(complete).replaceAll('</', '<\\/')
  }
  function readStyleSheet(href: string, importedBy: string[] = []): Promise<string> {
    // Two style sheets that import each other would wait for each other for ever
    if (importedBy.includes(href)) return Promise.resolve('')
    const loading =
      styleSheets.get(href) ??
      files
        .text(href)
        .then((css) => embedInCss(css, href, sharedUrls, importedBy))
        .catch(() => '')
    styleSheets.set(href, loading)
    return loading
  }
  /** Returns the text of the style sheet that a link names, or an empty text. */
  async function linkedCss(
    from: string,
    link: string,
    urls: ObjectUrls,
    importedBy?: string[],
  ): Promise<string> {
    const inLink = cssInDataUrl(link)
    if (inLink !== undefined) return embedInCss(inLink, from, urls, importedBy)
    const file = fileOf(from, link)
    return file ? readStyleSheet(file.href, importedBy) : ''
  }
  async function styleSheetUrl(from: string, link: string, urls: ObjectUrls, importedBy?: string[]) {
    const css = await linkedCss(from, link, urls, importedBy)
    return css && urls.create(new Blob([css], { type: 'text/css' }))
  }

  /** Returns an empty text when the link names no file of the book. */
  async function urlOf(from: string, link: string, urls: ObjectUrls, importedBy?: string[]): Promise<string> {
    if (/^\s*(#|data:image|data:font|data:application\/[\w-]*font|data:audio|data:video)/i.test(link))
      return link
    const { href = '', fragment } = fileOf(from, link) ?? {}
    const type = listed.get(href)?.type ?? ''
    if (type === 'text/css' || /\.css$/i.test(href) || cssInDataUrl(link) !== undefined)
      return styleSheetUrl(from, link, urls, importedBy)
    if (!href) return ''
    const loading =
      urls.files.get(href) ??
      files.blob(href).then((content) => urls.create(type ? new Blob([content], { type }) : content))
    urls.files.set(href, loading)
    const url = await loading
    return fragment ? `${url}#${encodeURI(fragment)}` : url
  }

  /** Replaces a link to a style sheet by the style sheet itself, so that the page has its look from the start. */
  async function embedStyleSheet(link: Element, from: string, urls: ObjectUrls): Promise<void> {
    const css = await linkedCss(from, link.getAttribute('href') ?? '', urls)
    const isUsed =
      /^(text\/css\b.*)?$/i.test(link.getAttribute('type') ?? '') &&
      !/\balternate\b/i.test(link.getAttribute('rel') ?? '')
    if (!css || !isUsed) return link.remove()
    const sheet = link.ownerDocument.createElementNS(xhtml, 'style')
    sheet.textContent = css
    for (const name of ['media', 'title'])
      if (link.hasAttribute(name)) sheet.setAttribute(name, link.getAttribute(name)!)
    link.replaceWith(sheet)
  }

  return {
    /** Embeds all files that a chapter shows. `from` is the chapter's own path. */
    async embed(chapter: Document, from: string, urls: ObjectUrls): Promise<void> {
      const replace = async (element: Element, name: string, namespace: string | null = null) => {
        const url = await urlOf(from, element.getAttributeNS(namespace, name)!, urls).catch(() => '')
        if (url) element.setAttributeNS(namespace, namespace ? `xlink:${name}` : name, url)
        else element.removeAttributeNS(namespace, name)
      }
      const work: Promise<unknown>[] = []
      for (const element of chapter.querySelectorAll('*')) {
        const name = element.localName.toLowerCase()
        if (name === 'link') {
          work.push(embedStyleSheet(element, from, urls))
          continue
        }
        for (const attribute of ['src', 'poster', 'background'])
          if (element.hasAttribute(attribute)) work.push(replace(element, attribute))
        // Links to click stay as they are: the reader opens them
        if (name !== 'a' && name !== 'area') {
          if (element.hasAttribute('href')) work.push(replace(element, 'href'))
          if (element.hasAttributeNS(xlink, 'href')) work.push(replace(element, 'href', xlink))
        }
        const style = element.getAttribute('style')
        if (style) work.push(embedInCss(style, from, urls).then((css) => element.setAttribute('style', css)))
        if (name === 'style')
          work.push(
            embedInCss(element.textContent, from, urls).then((css) => void (element.textContent = css)),
          )
      }
      await Promise.all(work)
    },
    release: sharedUrls.release,
  }
}
