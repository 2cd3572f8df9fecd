import { forwardDrags } from '#app/platform/storage/dropped-files.ts'
import { serialize } from './parsing.ts'
import { xhtml } from './sanitize.ts'

const emptyPages = new Map<string, string>()
function emptyPage(type: string): string {
  let address = emptyPages.get(type)
  if (!address) {
    const markup = `<html xmlns="${xhtml}"><head></head><body></body></html>`
    const page = new DOMParser().parseFromString(markup, type as DOMParserSupportedType)
    emptyPages.set(type, (address = URL.createObjectURL(serialize(page))))
  }
  return address
}

/**
 * A frame with an empty page that has the content security policy. It loads while the chapter is read, and the chapter is
 * then moved into it, which is faster than writing it out as a file for the frame to load.
 */
export async function openFrame(container: HTMLElement): Promise<HTMLIFrameElement> {
  const frame = document.createElement('iframe')
  frame.title = 'Page of the book'
  frame.setAttribute('sandbox', 'allow-same-origin allow-scripts')
  frame.style.cssText = 'position:absolute;border:0'
  const loading = load(frame, 'application/xhtml+xml')
  container.append(frame)
  await loading
  return frame
}
async function load(frame: HTMLIFrameElement, type: string): Promise<void> {
  const loaded = new Promise((done) => frame.addEventListener('load', done, { once: true }))
  // Another address would be a step in the browser's history, from which Back leads to an empty page
  if (frame.contentWindow) frame.contentWindow.location.replace(emptyPage(type))
  else frame.src = emptyPage(type)
  // A frame that is removed before it has loaded sends no event
  while (!(await Promise.race([loaded, new Promise<void>((done) => setTimeout(done, 500))])))
    if (!frame.isConnected) throw new Error('It was closed.')
  forwardDrags(frame.contentWindow!)
}

/** How long to wait for the pictures. A video that can't be played may send no event. */
const LONGEST_WAIT_MS = 1500
/** Returns whether the layout depends on this element's size. */
const isAwaited = (part: Element) =>
  part instanceof HTMLStyleElement
    ? part.textContent.includes('@import')
    : (part instanceof HTMLImageElement && part.hasAttribute('src')) ||
      part instanceof SVGImageElement ||
      part instanceof HTMLVideoElement
const ready = (part: Element) =>
  new Promise<unknown>((done) => {
    for (const event of ['load', 'loadedmetadata', 'error'])
      part.addEventListener(event, done, { once: true, capture: true })
  })

/** Moves a cleaned chapter into a frame, and waits for its pictures. */
export async function showIn(frame: HTMLIFrameElement, chapter: Document): Promise<Document> {
  // Style sheets match the names of elements differently in HTML and XHTML
  if (chapter.contentType !== frame.contentDocument!.contentType) await load(frame, chapter.contentType)
  const doc = frame.contentDocument!
  const root = chapter.documentElement
  for (const name of ['body', 'head'])
    if (!chapter[name as 'body' | 'head']) root.prepend(chapter.createElementNS(xhtml, name))
  const parts = [...chapter.querySelectorAll('img, image, style, video')].filter(isAwaited).map(ready)
  doc.replaceChild(doc.adoptNode(root), doc.documentElement)
  // They can't load before they are in a window
  for (const media of doc.querySelectorAll<HTMLMediaElement>('audio, video')) media.load()
  if (parts.length)
    await Promise.race([Promise.all(parts), new Promise((done) => setTimeout(done, LONGEST_WAIT_MS))])
  return doc
}
