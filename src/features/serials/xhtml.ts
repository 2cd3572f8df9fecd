import { Parser } from 'htmlparser2'
import { isRecord } from '#app/lib/json/is-record.ts'
import { stringOf, recordsOf } from '#app/lib/json/loose-json.ts'
import { htmlToText } from '#app/lib/text/html-to-text.ts'
import { escapeHtml } from './serial-kinds.ts'

/**
 * Escapes a text for XML. Removes control characters and half surrogate pairs, one of which would make a chapter
 * unreadable.
 */
export const escapeXml = (text: string): string =>
  escapeHtml(text.replace(/(?![\t\n\r])[\p{Cc}\p{Cs}\uFFFE\uFFFF]/gu, ''))

const words = (list: string) => new Set(list.split(' '))
const EMPTY_TAGS = words('br hr img')
const KEPT_TAGS = words(
  'a abbr b blockquote br caption cite code dd del div dl dt em figcaption figure h1 h2 h3 h4 h5 h6 hr i img ins li mark ol p pre q s small span strong sub sup table tbody td tfoot th thead tr u ul',
)
/** Removed with their content. Other unknown elements are replaced by their content. */
const DROPPED_TAGS = words('script style noscript iframe object template svg head title textarea select')
const KEPT_ATTRIBUTES = words('href src alt title class style lang dir colspan rowspan start')

const isSafeAddress = (address: string) =>
  /^(https?|mailto):$/.test(URL.parse(address, 'https://relative.invalid')?.protocol ?? '')

const attributesText = (attributes: Record<string, string>) =>
  Object.entries(attributes)
    .filter(([name, value]) => KEPT_ATTRIBUTES.has(name) && (name !== 'href' || isSafeAddress(value)))
    .map(([name, value]) => ` ${name}="${escapeXml(value)}"`)
    .join('')

/**
 * The greatest allowed depth of elements, more than any real chapter has. The parser's time grows with the square of
 * the depth.
 */
const DEEPEST = 500

/**
 * Turns any HTML into well-formed XHTML without scripts, forms or frames. If it is nested too deeply, only the text is
 * kept.
 */
export function htmlToXhtml(html: string): string {
  let xhtml = ''
  let droppedDepth = 0
  const open: string[] = []
  let depth = 0
  const parser = new Parser({
    onopentag(name, attributes) {
      if (++depth > DEEPEST) return parser.pause()
      if (DROPPED_TAGS.has(name)) droppedDepth++
      if (droppedDepth || !KEPT_TAGS.has(name)) return
      xhtml += `<${name}${attributesText(attributes)}${EMPTY_TAGS.has(name) ? ' /' : ''}>`
      if (!EMPTY_TAGS.has(name)) open.push(name)
    },
    ontext(text) {
      if (!droppedDepth) xhtml += escapeXml(text)
    },
    onclosetag(name) {
      depth--
      if (DROPPED_TAGS.has(name)) droppedDepth = Math.max(0, droppedDepth - 1)
      // At the end of a cut text, the parser closes a tag that it never opened
      else if (!droppedDepth && open.at(-1) === name) xhtml += `</${open.pop()}>`
    },
  })
  parser.end(html)
  return depth > DEEPEST ? `<p>${escapeXml(htmlToText(html))}</p>` : xhtml
}

const NODE_TAGS = new Map([
  ['paragraph', ['p']],
  ['bulletList', ['ul']],
  ['orderedList', ['ol']],
  ['listItem', ['li']],
  ['blockquote', ['blockquote']],
  ['codeBlock', ['pre', 'code']],
])
const MARK_TAGS = new Map(
  Object.entries({
    bold: 'strong',
    strong: 'strong',
    italic: 'em',
    em: 'em',
    code: 'code',
    underline: 'u',
    strike: 's',
  }),
)

const wrap = (inner: string, tag: string) => `<${tag}>${inner}</${tag}>`

function applyMark(inner: string, { type, attrs }: Record<string, unknown>): string {
  if (type === 'link') {
    const href = isRecord(attrs) ? stringOf(attrs.href) : ''
    return `<a href="${href && isSafeAddress(href) ? escapeXml(href) : '#'}">${inner}</a>`
  }
  const tag = MARK_TAGS.get(stringOf(type))
  return tag ? wrap(inner, tag) : inner
}

function renderNode(node: Record<string, unknown>): string {
  const attrs = isRecord(node.attrs) ? node.attrs : {}
  const inner = recordsOf(node.content).map(renderNode).join('')
  switch (node.type) {
    case 'text':
      return recordsOf(node.marks).reduceRight(applyMark, escapeXml(stringOf(node.text)))
    case 'heading':
      return wrap(inner, /^[1-6]$/.test(String(attrs.level)) ? `h${String(attrs.level)}` : 'h2')
    case 'hardBreak':
      return '<br />'
    case 'horizontalRule':
      return '<hr />'
    case 'image':
      return `<img src="${escapeXml(stringOf(attrs.src))}" alt="${escapeXml(stringOf(attrs.alt))}" style="max-width:100%;height:auto" />`
    default:
      return (NODE_TAGS.get(stringOf(node.type)) ?? []).reduceRight(wrap, inner)
  }
}

function parseEditorDocument(content: string): Record<string, unknown> | null {
  try {
    const root: unknown = JSON.parse(content)
    return isRecord(root) && root.type === 'doc' && Array.isArray(root.content) ? root : null
  } catch {
    return null
  }
}

/**
 * Converts content that is HTML, or the document tree of the site's editor as JSON. Returns null when there is none.
 */
export function convertContentToHtml(content: string | null): string | null {
  if (!content) return null
  const root = parseEditorDocument(content)
  return root ? renderNode(root) : htmlToXhtml(content)
}

export const XML_DECLARATION = '<?xml version="1.0" encoding="UTF-8"?>'

export const wrapInDocument = (body: string, title: string): string => `${XML_DECLARATION}
<!DOCTYPE html>
<html xmlns="http://www.w3.org/1999/xhtml" xml:lang="en" lang="en">
<head>
<meta charset="utf-8" />
<meta name="viewport" content="width=device-width, initial-scale=1" />
<title>${escapeXml(title)}</title>
<style type="text/css">
/* <![CDATA[ */
* { box-sizing: border-box; }
body { font-family: -apple-system, system-ui, sans-serif; line-height: 1.6; padding: 16px; margin: 0; color: #1a1a1a; word-wrap: break-word; overflow-wrap: break-word; }
img { max-width: 100%; height: auto; border-radius: 8px; }
.post-header { margin: 0 0 1.5em; }
.post-title { font-size: 1.5em; line-height: 1.25; margin: 0 0 0.25em; }
.post-date { margin: 0; font-size: 0.9em; opacity: 0.65; }
a { color: #0066cc; }
blockquote { border-left: 3px solid #ccc; margin-left: 0; padding-left: 16px; color: #555; }
pre { background: #f4f4f4; padding: 12px; border-radius: 6px; overflow-x: auto; }
@media (prefers-color-scheme: dark) {
  body { background: #1a1a1a; color: #e5e5e5; }
  a { color: #4da6ff; }
  blockquote { border-color: #555; color: #aaa; }
  pre { background: #2a2a2a; }
}
/* ]]> */
</style>
</head>
<body>
${body}
</body>
</html>`
