import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { NarrationActionState } from './narration-action.ts'

/** Where a menu is opened: on a cover, in the player, or on the book's page. */
export type BookMenuSurface = 'cover' | 'listen' | 'details'
/** The book's state on a linked reading account. */
export type BookMenuTracker = {
  providerName: string
  listSync: boolean
  /** The shelf with which each list is synced, by list uuid. */
  syncedLists: Readonly<Record<string, string | undefined>>
  states: readonly { role: string; title: string; listUuid: string | null }[]
}

export type BookMenuInput = {
  surface: BookMenuSurface
  book: EntryBook
  lists: readonly { uuid: string; name: string; shortName: string | null; autoRemoveCompleted: boolean }[]
  tracker?: BookMenuTracker
  /** Given where audio can be generated from the menu. */
  narration?: NarrationActionState
}
