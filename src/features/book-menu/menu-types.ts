import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { BookFormat } from '#app/database/schema.ts'
import type { EntryFormatRow } from '#app/features/library/format-rows.ts'

/** Where a menu is opened: on a cover, in the player, or on the book's page. */
export type BookMenuSurface = 'cover' | 'listen' | 'details'
export type BookMenuIcon = { sfSymbol: string; tint?: 'muted' }
export type BookMenuItem = {
  actionKey: string
  title: string
  subtitle?: string
  icon?: BookMenuIcon
  isDestructive?: boolean
  isDisabled?: boolean
  /** Set on an item that can be switched on and off, which then has a check mark. */
  isChecked?: boolean
}
export type BookMenuNode =
  | { kind: 'item'; item: BookMenuItem }
  | { kind: 'submenu'; key: string; title: string; icon: BookMenuIcon; items: BookMenuItem[] }
export type BookMenuSectionKey = 'navigation' | 'library' | 'downloads' | 'progress' | 'edit'
export type BookMenuSection = {
  key: BookMenuSectionKey
  title?: string
  nodes: BookMenuNode[]
}
export type BookMenuModel = { sections: BookMenuSection[] }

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
  book: EntryBook | null | undefined
  availableFormats: readonly BookFormat[]
  downloadedFormats: readonly BookFormat[]
  entryRows?: readonly EntryFormatRow[]
  lists: readonly { uuid: string; name: string; shortName: string | null; autoRemoveCompleted: boolean }[]
  tracker?: BookMenuTracker
  createNarrationEnabled?: boolean
  createNarrationSupported?: boolean
}
