import { followLink } from '#app/lib/publication/hrefs.ts'
import { readChapterText } from './chapter-text.ts'
import { parseXml } from './parsing.ts'
import { xhtml } from './sanitize.ts'

/** A message of the app on a book's page. It doesn't count as part of the book's text. */
export function notice(text: string, within: Document = document): HTMLElement {
  const made = within.createElementNS(xhtml, 'p')
  made.setAttribute('class', 'lectern-notice')
  made.setAttribute('role', 'note')
  made.textContent = text
  return made
}

const isRemote = (link: string) => /^https?:/i.test(link) && URL.canParse(link)
/** Shows a link instead of loading anything from there. The user is asked before it opens. */
function remoteNotice(what: string, address: string, within: Document): HTMLElement {
  const made = notice(`This ${what} lies on the internet: `, within)
  const link = within.createElementNS(xhtml, 'a')
  link.setAttribute('href', address)
  link.textContent = new URL(address).host
  made.append(link)
  return made
}
/** Replaces an element by the notice. On a fixed page, the notice gets the element's position and size. */
function putInPlace(element: Element, replacement: HTMLElement, fixed: boolean): void {
  if (element.id) replacement.id = element.id
  if (fixed) {
    const [width, height] = ['width', 'height'].map((side) => parseFloat(element.getAttribute(side) ?? ''))
    replacement.classList.add(...element.classList)
    replacement.style.cssText = `overflow:auto;width:${width}px;height:${height}px;${element.getAttribute('style') ?? ''}`
  }
  element.replaceWith(replacement)
}

const media = { audio: 'sound', video: 'film' }
/** Replaces audio and video that isn't in the book, whose controls would do nothing. */
export function replaceRemoteMedia(chapter: Document, fixed: boolean): void {
  for (const [name, what] of Object.entries(media))
    for (const element of chapter.querySelectorAll(name)) {
      const links = [element, ...element.querySelectorAll('source')].flatMap(
        (one) => one.getAttribute('src')?.trim() || [],
      )
      if (links[0] && links.every(isRemote)) putInPlace(element, remoteNotice(what, links[0], chapter), fixed)
    }
}

/** Adds a notice to a page whose content only a script would have created. */
export function addMissingScriptNotice(chapter: Document): void {
  if (!readChapterText(chapter).text.trim() && !chapter.querySelector('.lectern-notice'))
    chapter.body?.append(
      notice("This page is made by a script, and scripts of books don't run here.", chapter),
    )
}

/** More than any normal page has. */
const MOST_INNER_DOCUMENTS = 20
/** A document that a chapter shows within itself, as an iframe does. `element` is where it goes. */
export type InnerDocument = { element: Element; link: string; markup?: string }
/** Replaces the iframes and the like in a chapter by empty elements, which the loader fills. */
export function takeOutInnerDocuments(chapter: Document, fixed: boolean): InnerDocument[] {
  const found: InnerDocument[] = []
  for (const frame of chapter.querySelectorAll('iframe, embed, object')) {
    const link = (frame.getAttribute('src') ?? frame.getAttribute('data') ?? '').trim()
    // An object can be a picture, or contain an alternative
    const isOther =
      frame.localName === 'object' &&
      (frame.getAttribute('type')?.startsWith('image/') ||
        frame.textContent.trim() ||
        frame.firstElementChild)
    const markup = frame.localName === 'iframe' ? frame.getAttribute('srcdoc')?.trim() : undefined
    if ((!markup && /^(about:.*)?$/i.test(link)) || isOther) continue
    if (!markup && isRemote(link)) {
      putInPlace(frame, remoteNotice('part of the page', link, chapter), fixed)
      continue
    }
    if (found.length === MOST_INNER_DOCUMENTS) break
    const element = chapter.createElementNS(xhtml, 'div')
    putInPlace(frame, element, fixed)
    found.push({ element, link, markup })
  }
  return found
}

/** Moves a document into its element. Its links become relative to the book's folder. */
export function showInnerDocument({ element }: InnerDocument, inner: Document, from: string): void {
  for (const link of inner.querySelectorAll('a[href], area[href]')) {
    const target = followLink(from, link.getAttribute('href')!)
    if (!target) continue
    const path = target.href === from ? '' : `/${target.href.split('/').map(encodeURIComponent).join('/')}`
    const fragment = target.fragment === undefined ? '' : `#${encodeURIComponent(target.fragment)}`
    link.setAttribute('href', path + fragment)
  }
  // Not everything in HTML is valid XML, and a single error would break the whole page
  const fits = inner.contentType !== 'text/html' || parseXml(new XMLSerializer().serializeToString(inner))
  element.append(...(fits ? inner.body.childNodes : [inner.body.textContent]))
}
