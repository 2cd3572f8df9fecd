import { uniqBy } from 'es-toolkit/array'
import { sumBy } from 'es-toolkit/math'
import type { Clip, PublicationManifest } from '#app/lib/publication/manifests.ts'
import type { TtsVoice } from '#app/platform/speech/voices.ts'
import { isInLettersOf } from './scripts.ts'
import { languageCode } from './sentences.ts'

/* The plan by which the device records a book, and what it has recorded. */

/** A part of a sentence. Without a voice of its own, the narrator reads it. */
export type VoicedPart = { text: string; voiceId?: string }
/** As the book states it. */
export type BookLanguage = string | readonly string[] | undefined
export type NarrationSentence = { id: string; text: string; parts?: VoicedPart[] }
export type NarrationChapterFile = { href: string; sentences: NarrationSentence[] }
export type NarrationPlanChapter = { index: number; href: string; title?: string; sentenceCount: number }
export type NarrationPlanIndex = {
  version: number
  bookUuid: string
  title: string
  engine: string
  voiceId: string
  ebookExtractDir: string
  stagingDir: string
  metadata: PublicationManifest['metadata']
  chapters: NarrationPlanChapter[]
  /** Chapter indexes, in the order in which they are narrated. */
  order: number[]
}
export type SynthesizedChapter = { audioRelPath: string; durationSeconds: number; clips: Clip[] }

export const NARRATION_PLAN_VERSION = 1
export const NO_VOICE_FOR_LANGUAGE =
  'No voice on this device speaks this book’s language. Settings → Reading & Listening → Narration has more.'

export const narrationStagingPaths = (stagingDir: string) => ({
  planDir: `${stagingDir}plan/`,
  planIndex: `${stagingDir}plan/index.json`,
  chapterXhtml: (index: number) => `${stagingDir}plan/chapter-${index}.xhtml`,
  chapterJson: (index: number) => `${stagingDir}plan/chapter-${index}.json`,
  readaloudDir: `${stagingDir}readaloud/`,
  resultDir: `${stagingDir}result/`,
  resultManifest: `${stagingDir}result/audio-manifest.json`,
  resultClips: `${stagingDir}result/clips.json`,
})

export function parseNarrationPlanIndex(text: string, bookUuid: string): NarrationPlanIndex | null {
  try {
    const plan: NarrationPlanIndex | null = JSON.parse(text)
    if (plan?.version !== NARRATION_PLAN_VERSION || plan.bookUuid !== bookUuid) return null
    return Array.isArray(plan.chapters) && Array.isArray(plan.order) && plan.chapters.length ? plan : null
  } catch {
    return null
  }
}

export type NarratedChapter = SynthesizedChapter & { index: number; href: string; title?: string }

/** The audio manifest and clips of the chapters done so far, in reading order. */
export function assembleNarration(
  metadata: PublicationManifest['metadata'],
  done: readonly NarratedChapter[],
) {
  const chapters = uniqBy(
    done.toSorted((a, b) => a.index - b.index),
    ({ href }) => href,
  )
  const toc = chapters.map(({ audioRelPath, title }) => ({ href: audioRelPath, ...(title && { title }) }))
  return {
    audioManifest: {
      '@context': 'https://readium.org/webpub-manifest/context.jsonld',
      metadata: { ...metadata, duration: sumBy(chapters, ({ durationSeconds }) => durationSeconds) },
      links: [],
      readingOrder: toc.map((entry, index) => ({
        ...entry,
        type: 'audio/mpeg',
        duration: chapters[index]!.durationSeconds,
      })),
      toc,
    },
    clips: chapters.flatMap(({ clips, href }) => clips.map((clip) => ({ ...clip, textResource: href }))),
  }
}

type Speaker = Pick<TtsVoice, 'language' | 'languages'>
/** The voices that can read a book in this language; all of them for a book that doesn't state one. */
export function voicesFor<Voice extends Speaker>(
  language: string | null | undefined,
  voices: readonly Voice[],
): Voice[] {
  const wanted = languageCode(language ?? '')
  return voices.filter(
    ({ language: own, languages = [own] }) =>
      !wanted || languages.some((one) => languageCode(one) === wanted),
  )
}

/** Returns the voices that know the letters of a text. Others would leave them out, and be silent. */
export const voicesForLetters = <Voice extends Speaker>(text: string, voices: readonly Voice[]): Voice[] =>
  voices.filter(({ language: own, languages = [own] }) => languages.some((one) => isInLettersOf(one, text)))

/** Returns the language that a book states, unless its text is in other letters: tools write "en" into any book. */
export const credibleLanguage = (stated: string | null | undefined, text: string): string | undefined =>
  stated && isInLettersOf(stated, text) ? stated : undefined

/** Returns the voices that can read a book with this text and stated language. */
export const voicesForText = <Voice extends Speaker>(
  text: string,
  stated: string | null | undefined,
  voices: readonly Voice[],
): Voice[] => voicesForLetters(text, voicesFor(credibleLanguage(stated, text), voices))

export function requireVoiceFor<Voice extends Speaker>(
  language: string | null | undefined,
  voices: readonly Voice[],
): Voice {
  const [voice] = voicesFor(language, voices)
  if (!voice) throw new Error(NO_VOICE_FOR_LANGUAGE)
  return voice
}
