import type { Locator } from '#app/lib/publication/locator.ts'
import { audiobookOf } from './audiobook.ts'
import type { Clips } from './clips.ts'
import type { Publication } from './publication.ts'

type Book = { publication: Publication; clips: () => Clips }

/** Everything that can be asked about an opened book. */
export const answers = {
  manifest: ({ publication }: Book) => publication.manifest,
  description: ({ publication }: Book) => publication.describe(),
  positions: ({ publication }: Book) => publication.places.all(),
  link: ({ publication }: Book, link: { href: string }) => publication.locate(link),
  resource: ({ publication }: Book, link: { href: string }) => publication.resource(link),
  search: ({ publication }: Book, text: string) => publication.search(text),
  clips: ({ clips }: Book) => clips().all(),
  clip: ({ clips }: Book, locator: Locator) => clips().at(locator),
  clipStarts: ({ clips }: Book) => clips().starts(),
  fragment: ({ clips }: Book, audio: string, seconds: number) => clips().fragmentAt(audio, seconds),
  nextFragment: ({ clips }: Book, locator: Locator) => clips().next(locator),
  previousFragment: ({ clips }: Book, locator: Locator) => clips().previous(locator),
  audiobook: ({ publication, clips }: Book) => audiobookOf(publication, clips().all()),
}
export type Answers = typeof answers
