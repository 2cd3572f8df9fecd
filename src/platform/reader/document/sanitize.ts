/**
 * A book is anybody's work, and its pages lie in the app's own origin. So nothing in them may run, reach the network or
 * lead the frame elsewhere. Scripts are stopped twice, by `clean` and by this policy. The policy also stops whatever a
 * style finds a way to ask for, and `clean` takes out what no policy stops, as a mere hint to connect. The frame's own
 * `sandbox` has to allow scripts: WebKit tells the app of no tap in a frame that may not run any.
 */
const chapterPolicy = () => [
  "default-src 'none'",
  "script-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
  'img-src blob: data:',
  'media-src blob: data:',
  "style-src blob: data: 'unsafe-inline'",
  // the typefaces that come with the app, and nothing else of it
  `font-src blob: data: ${location.origin}/fonts/`,
]

export const xhtml = 'http://www.w3.org/1999/xhtml'
/** Of what the format adds to pages. */
export const ops = 'http://www.idpf.org/2007/ops'
export const xlink = 'http://www.w3.org/1999/xlink'

const dropped = new Set(
  'script base template iframe frame frameset portal applet embed param handler listener'.split(' '),
)
/** These go, but what they hold is shown: it is there for readers without scripts and plug-ins. */
const opened = new Set(['canvas', 'form', 'noscript', 'object'])
const unwantedAttributes =
  /^(on.*|srcset|imagesrcset|loading|ping|formaction|action|autofocus|autoplay|srcdoc|http-equiv|attributionsrc)$/i
/** Browsers pass over blanks at the start, and over line ends anywhere. Styles can't act. */
const activeAddress = /^(javascript|vbscript|data:text\/(?!css))/i
const isActive = (value: string) => activeAddress.test(value.replace(/^[\0-\x20]+|[\t\r\n]/g, ''))

export const linkOf = (element: Element) =>
  element.getAttribute('href') ?? element.getAttributeNS(xlink, 'href') ?? ''

/** An object that is a picture becomes one, described by the text that it holds. */
function pictureFor(element: Element): Element | undefined {
  if (!element.getAttribute('type')?.startsWith('image/') || !element.hasAttribute('data')) return
  const picture = element.ownerDocument.createElementNS(xhtml, 'img')
  picture.setAttribute('src', element.getAttribute('data')!)
  picture.setAttribute('alt', element.textContent.trim())
  for (const name of ['width', 'height', 'class', 'id', 'style'])
    if (element.hasAttribute(name)) picture.setAttribute(name, element.getAttribute(name)!)
  return picture
}

/** Books of the first years say the same thing twice and leave the choice to the reading system. */
function choose(choice: Element): void {
  const kinds = [...choice.children]
  const known = kinds.find((one) => /MathML|svg|xhtml/.test(one.getAttribute('required-namespace') ?? ''))
  const chosen = known ?? kinds.find(({ localName }) => localName === 'default')
  choice.replaceWith(...(chosen?.childNodes ?? []))
}

/** Takes everything out of a chapter that could act. Addresses are left for the loader, which replaces each of them. */
export function clean(chapter: Document): void {
  for (const child of Array.from(chapter.childNodes))
    if (child.nodeType === Node.PROCESSING_INSTRUCTION_NODE) child.remove()
  for (const choice of Array.from(chapter.getElementsByTagNameNS(ops, 'switch'))) choose(choice)
  for (const element of chapter.querySelectorAll('*')) {
    // HTML takes a prefix as part of the name, and XML would read "x:script" as a script
    const name = element.localName.toLowerCase().split(':').at(-1)!
    if (dropped.has(name)) element.remove()
    else if (name === 'object' && pictureFor(element)) element.replaceWith(pictureFor(element)!)
    else if (opened.has(name)) element.replaceWith(...element.childNodes)
    // an animated address would turn a harmless link into another one
    else if (/^(set|animate)/.test(name) && /href/i.test(element.getAttribute('attributeName') ?? ''))
      element.remove()
    else if (name === 'meta' && element.hasAttribute('http-equiv')) element.remove()
    // a mere hint to connect somewhere is a request that no policy stops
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

/** The policy comes first of all: what stands before it would not be bound by it. */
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
    // some browsers ask the network where a link leads as soon as they see it
    rule('x-dns-prefetch-control', 'off'),
  )
}
