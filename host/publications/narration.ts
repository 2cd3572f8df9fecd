import type { BookFiles } from './files.ts'
import type { Chapter } from './manifest.ts'
import { clockSeconds } from './metadata.ts'
import { all, first, parseXml } from './xml.ts'

/** A sentence and where it is spoken, not yet tied to a place on the pages. */
export type Narrated = {
  chapter: number
  /** The chapter's file. */
  text: string
  fragment?: string
  audio: string
  start: number
  /** Missing: until the next sentence, or the file's end. */
  end?: number
}

/** Every narrated sentence of the book, in reading order. Chapters may share one narration file. */
export function readNarration(files: BookFiles, readingOrder: Chapter[]): Narrated[] {
  const read = new Map<string, Omit<Narrated, 'chapter'>[]>()
  const sentencesOf = (overlay: string) => {
    let sentences = read.get(overlay)
    if (sentences) return sentences
    sentences = []
    read.set(overlay, sentences)
    try {
      for (const pair of all(parseXml(files.text(overlay)), 'par')) {
        const text = files.resolve(overlay, first(pair, 'text')?.attributes.src ?? '')
        const sound = first(pair, 'audio')?.attributes
        const audio = sound?.src && files.resolve(overlay, sound.src)
        if (!text || !audio) continue
        const start = clockSeconds(sound.clipBegin) ?? 0
        const end = clockSeconds(sound.clipEnd)
        if (end !== undefined && end <= start) continue
        sentences.push({ text: text.href, fragment: text.fragment, audio: audio.href, start, end })
      }
    } catch {
      // a narration that can't be read leaves its chapters silent
    }
    return sentences
  }
  const seen = new Set<string>()
  return readingOrder.flatMap(({ href, properties }, chapter) => {
    if (!properties?.mediaOverlay || seen.has(href)) return []
    seen.add(href)
    return sentencesOf(properties.mediaOverlay)
      .filter(({ text }) => text === href)
      .map((sentence) => ({ ...sentence, chapter }))
  })
}
