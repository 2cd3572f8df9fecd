import { xhtml } from './cleaning.ts'

const plain = new Set(['amp', 'lt', 'gt', 'quot', 'apos'])

/** XML knows only five names of characters; books write "&nbsp;" all the same. */
function withoutNamedCharacters(markup: string) {
  const reader = document.createElement('textarea')
  const known = new Map<string, string>()
  return markup.replace(/&([a-z][a-z\d]*);/gi, (whole, name: string) => {
    if (plain.has(name)) return whole
    if (!known.has(name)) {
      reader.innerHTML = whole
      known.set(name, reader.value === whole ? `&amp;${name};` : reader.value)
    }
    return known.get(name)!
  })
}
const parseXml = (markup: string) => {
  const parsed = new DOMParser().parseFromString(markup, 'application/xhtml+xml')
  return parsed.getElementsByTagName('parsererror').length ? null : parsed
}

/** A chapter's markup, and whether it is so broken that some of it may have been lost. */
export function parseChapter(markup: string, type: string): { chapter: Document; damaged: boolean } {
  const text = markup.replace(/^[\s\uFEFF]+/, '')
  if (type !== 'text/html') {
    const chapter = parseXml(text) ?? parseXml(withoutNamedCharacters(text))
    if (chapter?.documentElement.namespaceURI === xhtml) return { chapter, damaged: false }
    // old books leave the namespace out
    if (chapter) return { chapter: new DOMParser().parseFromString(text, 'text/html'), damaged: false }
  }
  return { chapter: new DOMParser().parseFromString(text, 'text/html'), damaged: type !== 'text/html' }
}

export const serialize = (chapter: Document): Blob =>
  chapter.contentType === 'text/html'
    ? new Blob(['<!DOCTYPE html>', chapter.documentElement.outerHTML], { type: 'text/html' })
    : new Blob([new XMLSerializer().serializeToString(chapter)], { type: 'application/xhtml+xml' })
