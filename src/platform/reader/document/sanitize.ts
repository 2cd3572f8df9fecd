/**
 * Book pages are untrusted, but are shown in the app's own origin. So nothing in them may run, access the network or
 * navigate the frame. Scripts are stopped twice, by `clean` and by this policy. The policy also stops requests of style
 * sheets, and `clean` removes things that no policy stops, such as preconnect hints. The frame's `sandbox` must allow
 * scripts, because WebKit reports no taps in a frame without them.
 */
const chapterPolicy = () => [
  "default-src 'none'",
  "script-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
  'img-src blob: data:',
  'media-src blob: data:',
  "style-src blob: data: 'unsafe-inline'",
  // The typefaces of the app, and nothing else of it
  `font-src blob: data: ${location.origin}/fonts/`,
]

export const xhtml = 'http://www.w3.org/1999/xhtml'
/** The namespace of EPUB's own attributes. */
export const ops = 'http://www.idpf.org/2007/ops'
export const xlink = 'http://www.w3.org/1999/xlink'

const dropped = new Set(
  'script base template iframe frame frameset portal applet embed param handler listener'.split(' '),
)
/** Replaced by their content, which is meant for readers without scripts and plug-ins. */
const opened = new Set(['canvas', 'form', 'noscript', 'object'])
const unwantedAttributes =
  /^(on.*|srcset|imagesrcset|loading|ping|formaction|action|autofocus|autoplay|srcdoc|http-equiv|attributionsrc)$/i
/** An address that runs code. Browsers ignore blanks at its start and line breaks in it. */
const activeAddress = /^(javascript|vbscript|data:text\/(?!css))/i
const isActive = (value: string) => activeAddress.test(value.replace(/^[\0-\x20]+|[\t\r\n]/g, ''))

export const linkOf = (element: Element) =>
  element.getAttribute('href') ?? element.getAttributeNS(xlink, 'href') ?? ''

/** The `img` for an `object` that is a picture. Its description is the text in the object. */
function pictureFor(element: Element): Element | undefined {
  if (!element.getAttribute('type')?.startsWith('image/') || !element.hasAttribute('data')) return
  const picture = element.ownerDocument.createElementNS(xhtml, 'img')
  picture.setAttribute('src', element.getAttribute('data')!)
  picture.setAttribute('alt', element.textContent.trim())
  for (const name of ['width', 'height', 'class', 'id', 'style'])
    if (element.hasAttribute(name)) picture.setAttribute(name, element.getAttribute(name)!)
  return picture
}

/** The `switch` of early EPUBs offers several versions of a passage. This keeps the one that browsers can show. */
function keepBestCase(choice: Element): void {
  const kinds = [...choice.children]
  const known = kinds.find((one) => /MathML|svg|xhtml/.test(one.getAttribute('required-namespace') ?? ''))
  const chosen = known ?? kinds.find(({ localName }) => localName === 'default')
  choice.replaceWith(...(chosen?.childNodes ?? []))
}

/** Removes everything from a chapter that could run or send requests. The loader replaces the addresses that are left. */
export function clean(chapter: Document): void {
  for (const child of Array.from(chapter.childNodes))
    if (child.nodeType === Node.PROCESSING_INSTRUCTION_NODE) child.remove()
  for (const choice of Array.from(chapter.getElementsByTagNameNS(ops, 'switch'))) keepBestCase(choice)
  for (const element of chapter.querySelectorAll('*')) {
    // HTML takes a prefix as part of the name, and XML would read "x:script" as a script
    const name = element.localName.toLowerCase().split(':').at(-1)!
    if (dropped.has(name)) element.remove()
    else if (name === 'object' && pictureFor(element)) element.replaceWith(pictureFor(element)!)
    else if (opened.has(name)) element.replaceWith(...element.childNodes)
    // An animated address would turn a harmless link into another one
    else if (/^(set|animate)/.test(name) && /href/i.test(element.getAttribute('attributeName') ?? ''))
      element.remove()
    else if (name === 'meta' && element.hasAttribute('http-equiv')) element.remove()
    // No policy stops the connection that a preconnect hint opens
    else if (name === 'link' && !/\bstylesheet\b/i.test(element.getAttribute('rel') ?? '')) element.remove()
    else if (name === 'link')
      element.setAttribute(
        'rel',
        /\balternate\b/i.test(element.getAttribute('rel')!) ? 'alternate stylesheet' : 'stylesheet',
      )
    for (const attribute of Array.from(element.attributes)) {
      if (unwantedAttributes.test(attribute.localName) || isActive(attribute.value))
        element.removeAttributeNode(attribute)
    }
  }
}

/** The policy must come first, because it doesn't apply to earlier elements. */
export function addPolicy(chapter: Document): void {
  const head = chapter.head ?? chapter.createElementNS(xhtml, 'head')
  chapter.documentElement.prepend(head)
  const rule = (name: string, content: string) => {
    const made = chapter.createElementNS(xhtml, 'meta')
    made.setAttribute('http-equiv', name)
    made.setAttribute('content', content)
    return made
  }
  head.prepend(
    rule('Content-Security-Policy', chapterPolicy().join('; ')),
    // Browsers look up the hosts of links before anybody clicks them
    rule('x-dns-prefetch-control', 'off'),
  )
}
