import { followLink } from '#app/lib/publication/hrefs.ts'
import { readChapterText } from './chapter-text.ts'
import { xhtml } from './sanitize.ts'
import { parseXml } from './parsing.ts'

/** What the view says on a book's page; no part of its text. */
export function notice(text: string, within: Document = document): HTMLElement {
  const made = within.createElementNS(xhtml, 'p')
  made.setAttribute('class', 'lectern-notice')
  made.setAttribute('role', 'note')
  made.textContent = text
  return made
}

const isRemote = (link: string) => /^https?:/i.test(link) && URL.canParse(link)
/** Nothing is fetched from there: the link asks first, as all that lead out of the book. */
function remoteNotice(what: string, address: string, within: Document): HTMLElement {
  const made = notice(`This ${what} lies on the internet: `, within)
  const link = within.createElementNS(xhtml, 'a')
  link.setAttribute('href', address)
  link.textContent = new URL(address).host
  made.append(link)
  return made
}
/** On a fixed page it also takes over where the element lies, and its size. */
function putInPlace(element: Element, standIn: HTMLElement, fixed: boolean): void {
  if (element.id) standIn.id = element.id
  if (fixed) {
    const [width, height] = ['width', 'height'].map((side) => parseFloat(element.getAttribute(side) ?? ''))
    standIn.classList.add(...element.classList)
    standIn.style.cssText = `overflow:auto;width:${width}px;height:${height}px;${element.getAttribute('style') ?? ''}`
  }
  element.replaceWith(standIn)
}

const media = { audio: 'sound', video: 'film' }
/** Sounds and films that the book doesn't bring along would be dead controls. */
export function tellRemoteMedia(chapter: Document, fixed: boolean): void {
  for (const [name, what] of Object.entries(media))
    for (const element of chapter.querySelectorAll(name)) {
      const links = [element, ...element.querySelectorAll('source')].flatMap(
        (one) => one.getAttribute('src')?.trim() || [],
      )
      if (links[0] && links.every(isRemote)) putInPlace(element, remoteNotice(what, links[0], chapter), fixed)
    }
}

/** A page that was to be made by a script, and has nothing else to show. */
export function tellMissingScript(chapter: Document): void {
  if (!readChapterText(chapter).text.trim() && !chapter.querySelector('.lectern-notice'))
    chapter.body?.append(
      notice("This page is made by a script, and scripts of books don't run here.", chapter),
    )
}

/** No honest page holds more. */
const framesAtMost = 20
/** Where another document is shown: by its link, or its own `markup`. */
export type Place = { element: Element; link: string; markup?: string }
/** Where a chapter shows other documents within itself. Each leaves an empty element, for the loader to fill. */
export function placesOfDocuments(chapter: Document, fixed: boolean): Place[] {
  const places: Place[] = []
  for (const frame of chapter.querySelectorAll('iframe, embed, object')) {
    const link = (frame.getAttribute('src') ?? frame.getAttribute('data') ?? '').trim()
    // an object can be a picture, or hold what is to be shown instead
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
    if (places.length === framesAtMost) break
    const element = chapter.createElementNS(xhtml, 'div')
    putInPlace(frame, element, fixed)
    places.push({ element, link, markup })
  }
  return places
}

/** Moves a document into its place. Its links are counted from the book's folder there. */
export function showWithin({ element }: Place, inner: Document, from: string): void {
  for (const link of inner.querySelectorAll('a[href], area[href]')) {
    const target = followLink(from, link.getAttribute('href')!)
    if (!target) continue
    const path = target.href === from ? '' : `/${target.href.split('/').map(encodeURIComponent).join('/')}`
    const fragment = target.fragment === undefined ? '' : `#${encodeURIComponent(target.fragment)}`
    link.setAttribute('href', path + fragment)
  }
  // not all that HTML allows can be written as XML, and one such thing would break the whole page
  const fits = inner.contentType !== 'text/html' || parseXml(new XMLSerializer().serializeToString(inner))
  element.append(...(fits ? inner.body.childNodes : [inner.body.textContent]))
}
