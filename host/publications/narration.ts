import type { BookFiles } from './files.ts'
import type { Chapter } from './manifest.ts'
import { clockSeconds } from './metadata.ts'
import { words } from './package-items.ts'
import { first, parseXml, type Tag } from './xml.ts'

/** What the narration says about a sentence, besides its audio. */
type Semantics = { types: string[]; within: string[] }

/** A sentence and its time in the audio. Its position in the text isn't known yet. */
export type Narrated = Semantics & {
  chapter: number
  /** The path of the chapter. */
  text: string
  fragment?: string
  audio: string
  start: number
  /** Undefined if it ends with the next sentence or the file. */
  end?: number
  /** Set when the sentence has no recording. `audio` and `start` are then where the audio continues after it. */
  silent?: true
}

/** Parts that a listener may want to leave before their end. */
const escapable = new Set(['table', 'list', 'figure', 'aside', 'sidebar'])

/** Returns every narrated sentence of the book, in reading order. Chapters may share an overlay file. */
export function readNarration(files: BookFiles, readingOrder: Chapter[]): Narrated[] {
  let parts = 0
  function visit(tag: Tag, { types, within }: Semantics, meet: (pair: Tag, standing: Semantics) => void) {
    for (const child of tag.children) {
      if (typeof child === 'string') continue
      const own = words(child.attributes.type)
      const standing = { types: [...new Set([...own, ...types])], within }
      if (child.name === 'par') {
        meet(child, standing)
        continue
      }
      const part = own.find((type) => escapable.has(type))
      if (part) standing.within = [`${part} ${++parts}`, ...within]
      visit(child, standing, meet)
    }
  }

  const read = new Map<string, Omit<Narrated, 'chapter'>[]>()
  const sentencesOf = (overlay: string) => {
    const known = read.get(overlay)
    if (known) return known
    const found: Omit<Narrated, 'chapter'>[] = []
    read.set(overlay, found)
    try {
      visit(parseXml(files.text(overlay)), { types: [], within: [] }, (pair, standing) => {
        const text = files.resolve(overlay, first(pair, 'text')?.attributes.src ?? '')
        if (!text) return
        const sentence = { ...standing, text: text.href, fragment: text.fragment }
        const sound = first(pair, 'audio')?.attributes
        if (!sound) return void found.push({ ...sentence, audio: '', start: 0, silent: true })
        const audio = sound.src && files.resolve(overlay, sound.src)
        const start = clockSeconds(sound.clipBegin) ?? 0
        const end = clockSeconds(sound.clipEnd)
        if (audio && (end === undefined || end > start))
          found.push({ ...sentence, audio: audio.href, start, end })
      })
    } catch {
      // The chapters of an unreadable overlay stay without audio
    }
    return found
  }
  const seen = new Set<string>()
  const narrated = readingOrder.flatMap(({ href, properties }, chapter) => {
    if (!properties?.mediaOverlay || seen.has(href)) return []
    seen.add(href)
    return sentencesOf(properties.mediaOverlay)
      .filter(({ text }) => text === href)
      .map((sentence) => ({ ...sentence, chapter }))
  })
  placeSilentOnes(narrated, readingOrder)
  return narrated
}

/** Assigns a time to sentences without audio: that of the next one with audio, or else the end of the last. */
function placeSilentOnes(narrated: Narrated[], readingOrder: Chapter[]) {
  const last = narrated.findLast(({ silent, chapter }) => !silent && isLinear(readingOrder[chapter]!))
  let ahead = last && { audio: last.audio, start: last.end ?? last.start }
  let here: Narrated | undefined
  for (const sentence of narrated.toReversed())
    if (!sentence.silent) {
      here = sentence
      if (isLinear(readingOrder[sentence.chapter]!)) ahead = sentence
    } else {
      const { audio, start } = (here?.chapter === sentence.chapter ? here : ahead) ?? sentence
      Object.assign(sentence, { audio, start })
    }
}

/** Returns whether paging and the narration include the chapter. Others are only reached by links. */
export const isLinear = ({ properties }: Chapter) => properties?.linear !== false
