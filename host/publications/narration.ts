import type { BookFiles } from './files.ts'
import type { Chapter } from './manifest.ts'
import { clockSeconds } from './metadata.ts'
import { words } from './package-items.ts'
import { first, parseXml, type Tag } from './xml.ts'

/** What the narration says about a sentence, besides its sound. */
type Standing = { types: string[]; within: string[] }

/** A sentence and where it is spoken, not yet tied to a place on the pages. */
export type Narrated = Standing & {
  chapter: number
  /** The chapter's file. */
  text: string
  fragment?: string
  audio: string
  start: number
  /** Missing: until the next sentence, or the file's end. */
  end?: number
  /** Nothing is recorded: `audio` and `start` tell where the sound goes on after it. */
  silent?: true
}

/** What a listener may want to leave in the middle. */
const leavable = new Set(['table', 'list', 'figure', 'aside', 'sidebar'])

/** Every narrated sentence of the book, in reading order. Chapters may share one narration file. */
export function readNarration(files: BookFiles, readingOrder: Chapter[]): Narrated[] {
  let parts = 0
  function visit(tag: Tag, { types, within }: Standing, meet: (pair: Tag, standing: Standing) => void) {
    for (const child of tag.children) {
      if (typeof child === 'string') continue
      const own = words(child.attributes.type)
      const standing = { types: [...new Set([...own, ...types])], within }
      if (child.name === 'par') {
        meet(child, standing)
        continue
      }
      const part = own.find((type) => leavable.has(type))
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
      // a narration that can't be read leaves its chapters silent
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

/** A sentence without sound stands before the next one that has some, or else at the end of the last. */
function placeSilentOnes(narrated: Narrated[], readingOrder: Chapter[]) {
  const last = narrated.findLast(({ silent, chapter }) => !silent && isOnTheWay(readingOrder[chapter]!))
  let ahead = last && { audio: last.audio, start: last.end ?? last.start }
  let here: Narrated | undefined
  for (const sentence of narrated.toReversed())
    if (!sentence.silent) {
      here = sentence
      if (isOnTheWay(readingOrder[sentence.chapter]!)) ahead = sentence
    } else {
      const { audio, start } = (here?.chapter === sentence.chapter ? here : ahead) ?? sentence
      Object.assign(sentence, { audio, start })
    }
}

/** Other chapters are reached by links only: paging and the narration pass over them. */
export const isOnTheWay = ({ properties }: Chapter) => properties?.linear !== false
