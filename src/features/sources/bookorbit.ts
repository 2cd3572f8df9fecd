import type { Locator } from '#app/lib/publication/locator.ts'

/**
 * BookOrbit servers keep highlights too, and renew their sign-in by themselves. Their service stands above the store,
 * which asks it through what it has given here.
 */
export type BookOrbit = {
  /** One that can be used now. */
  accessToken: (serverUuid: string) => Promise<string>
  /** Whether that error means that the reader must sign in again. */
  needsSignIn: (error: unknown) => boolean

  /** False when the book is of no such server. */
  queueHighlight: (highlight: {
    bookUuid: string
    highlightId: string
    color: string
    locator: Locator
    format?: 'ebook' | 'readaloud'
  }) => Promise<boolean>
  /** Gives the book, or null when no server knows of the highlight. */
  queueChange: (
    highlightId: string,
    change: { color?: string; note?: string | null; deleted?: true },
  ) => Promise<string | null>
  syncHighlights: (bookUuid: string) => Promise<void>
  /** What the server has and no page of the book shows. */
  unplacedHighlights: (bookUuids: readonly string[]) => Promise<UnplacedHighlight[]>
}
export type UnplacedHighlight = { uuid: string; text: string; note: string | null }

let service: BookOrbit | undefined
export const registerBookOrbit = (given: BookOrbit): void => {
  service = given
}
/** None in an app that has no such service. */
export const bookOrbit = (): BookOrbit | undefined => service
