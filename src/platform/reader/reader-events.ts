import type { Locator } from '#app/lib/publication/locator.ts'
import type { Box } from './input/page-events.ts'
import type { Step } from './input/page-gestures.ts'
import type { Note } from './notes.ts'

/** The start of the visible page. */
export type PageReport = Locator & {
  /** Whether the place to which the app sent the reader is on the page. */
  propLocatorOnPage: boolean
  /** Whether the user has followed a link to the page. */
  byLink: boolean
  /** Whether the page is the last one of the book. */
  isLastPage: boolean
}

/** What the reader reports to the app. */
export type ReaderEvents = {
  locatorChange: (report: PageReport) => void
  selection: (selection: { cleared: true } | (Box & { locator: Locator })) => void
  highlightTap: (tap: Box & { decoration: string }) => void
  showFootnote: (note: Note) => void
  middleTouch: () => void
  /** Returns false if no audio can be played from there: then the double click has selected a word. */
  doubleTouch: (locator: Locator) => boolean | void
  endOfBook: () => void
  bookmarksActivate: () => void
  /** The bookmarks on the visible page. Sent with each page and after each change. */
  bookmarksShown: (bookmarks: Locator[]) => void
  /**
   * A key for turning pages was pressed. The app decides whether to turn one, which it doesn't do while audio plays.
   */
  pageKey: (step: Step) => void
  /** The user tapped a link to an address outside the book. The app asks before it opens that. */
  outsideLink: (address: string) => void
}
