/** A place in a book: in its text (`href` is a chapter) or in its narration (`href` is an audio track). */
export type Locator = {
  href: string
  type: string
  title?: string
  locations?: {
    /** Within the chapter or track, 0 to 1. */
    progression?: number
    /** Within the book, 0 to 1. */
    totalProgression?: number
    /** The page's number, from 1. */
    position?: number
    /** Element ids, or "t=<seconds>" in a track. */
    fragments?: string[]
    [more: string]: unknown
  }
  text?: { before?: string; highlight?: string; after?: string }
}

/** Where a book was left, and when, in milliseconds. */
export type TimedLocator = { locator: Locator; timestamp: number }

/** The beginning of a book whose first chapter isn't known. */
export const START_OF_BOOK: Locator = { href: '', type: '', locations: { totalProgression: 0 } }

/** Sorts locators by their place in the book. Those without a place come first. */
export function compareLocators(a: Locator, b: Locator): number {
  const [first, second] = [a.locations?.totalProgression, b.locations?.totalProgression]
  if (typeof first !== 'number') return -1
  if (typeof second !== 'number') return 1
  return first - second || (a.locations?.progression ?? 0) - (b.locations?.progression ?? 0)
}

/** Accepts a record or its JSON text. Returns null for anything that is neither. */
export function parseLocator(value: Locator | string | null | undefined): Locator | null {
  if (typeof value !== 'string') return value ?? null
  try {
    const parsed: unknown = JSON.parse(value)
    return typeof parsed === 'object' ? (parsed as Locator | null) : null
  } catch {
    return null
  }
}

/** A copy of the locator at another fraction of the book. */
export const withTotalProgression = (locator: Locator, totalProgression: number): Locator => ({
  ...locator,
  locations: { ...locator.locations, totalProgression },
})
