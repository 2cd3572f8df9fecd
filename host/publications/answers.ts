import type { Locator } from '#app/lib/publication/locator.ts'
import type { TranscriptWord } from '#app/platform/speech/recognition.ts'
import { audiobookOf } from './audiobook.ts'
import type { Clips } from './clips.ts'
import type { Publication } from './publication.ts'
import type { SentenceAlignment } from './sentence-alignment.ts'
import type { Quotation } from './word-alignment.ts'

type Book = {
  publication: Publication
  clips: () => Clips
  sentences: () => SentenceAlignment
  forgetText: Publication['forgetText']
}

/** The questions that the app can ask about an opened book. */
export const answers = {
  manifest: ({ publication }: Book) => publication.manifest,
  description: ({ publication }: Book) => publication.describe(),
  positions: ({ publication }: Book) => publication.places.all(),
  link: ({ publication }: Book, link: { href: string }) => publication.locate(link),
  resource: ({ publication }: Book, link: { href: string }) => publication.resource(link),
  quotations: ({ publication }: Book, link: { href: string }, words: string) =>
    publication.quotations(link, words),
  forgetText: (book: Book, link: { href: string }) => book.forgetText(link),
  search: ({ publication }: Book, text: string) => publication.search(text),
  clips: ({ clips }: Book) => clips().all(),
  clip: ({ clips }: Book, locator: Locator, otherwise?: Locator) => clips().at(locator, otherwise),
  clipStarts: ({ clips }: Book) => clips().starts(),
  fragment: ({ clips }: Book, audio: string, seconds: number) => clips().fragmentAt(audio, seconds),
  nextFragment: ({ clips }: Book, locator: Locator) => clips().next(locator),
  previousFragment: ({ clips }: Book, locator: Locator) => clips().previous(locator),
  spokenLanguage: ({ sentences }: Book) => sentences().language ?? null,
  align: ({ sentences }: Book, words: readonly TranscriptWord[], near: number | null) =>
    sentences().align(words, near),
  findSentence: ({ sentences }: Book, place: Quotation & { href: string }) => sentences().find(place),
  firstWords: ({ sentences }: Book) => sentences().firstWords,
  minutesWith: ({ sentences }: Book, sentence: number, minutes: readonly TranscriptWord[][]) =>
    sentences().minutesWith(sentence, minutes),
  audiobook: ({ publication, clips }: Book) => audiobookOf(publication, clips().all()),
}
export type Answers = typeof answers
