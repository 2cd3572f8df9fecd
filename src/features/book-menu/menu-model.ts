import { TTS_GENERATION_ENABLED } from '#app/core/build-flags.ts'
import { isDownloadActive } from '#app/features/library/download-status.ts'
import { homeOpenTargets } from '#app/features/library/open-targets.ts'
import { buildDownloadItems, buildListItems, buildVersionItems } from './menu-families.ts'
import type {
  BookMenuInput,
  BookMenuItem,
  BookMenuModel,
  BookMenuNode,
  BookMenuSection,
  BookMenuSectionKey,
  BookMenuSurface,
} from './menu-types.ts'
import { createNarrationState, createNarrationTitle, recordedCopy } from './narration-action.ts'

type BookMenuEntry = { section: BookMenuSectionKey; surfaces: readonly BookMenuSurface[]; symbol: string } & (
  | {
      kind: 'action'
      title: string | ((input: BookMenuInput) => string)
      isDestructive?: true
      isVisible?: (input: BookMenuInput) => boolean
    }
  | { kind: 'family'; submenuTitle: string; buildItems: (input: BookMenuInput) => BookMenuItem[] }
)

const SECTIONS: readonly { key: BookMenuSectionKey; title?: string }[] = [
  { key: 'navigation' },
  { key: 'library', title: 'Library' },
  { key: 'downloads', title: 'Downloads' },
  { key: 'progress', title: 'Progress' },
  { key: 'edit' },
]
const EVERYWHERE = ['cover', 'listen', 'details'] as const

const narrationState = ({
  book,
  createNarrationEnabled = TTS_GENERATION_ENABLED,
  createNarrationSupported = false,
}: BookMenuInput) =>
  createNarrationState({ enabled: createNarrationEnabled, platformSupported: createNarrationSupported, book })

/** All items that a book's menu can have, in the order in which they appear within a section. */
const BOOK_MENU_ITEMS = {
  'book-details': {
    kind: 'action',
    section: 'navigation',
    surfaces: ['cover'],
    title: 'Book details',
    symbol: 'info.circle',
  },
  'podcast-settings': {
    kind: 'action',
    section: 'navigation',
    surfaces: ['cover', 'listen'],
    title: 'Podcast Settings',
    symbol: 'gearshape',
    isVisible: ({ book }) => !!book?.podcast,
  },
  'read-book': {
    kind: 'action',
    section: 'navigation',
    surfaces: ['cover'],
    title: 'Read',
    symbol: 'book',
    isVisible: ({ book }) => !!book && !!homeOpenTargets(book, { streams: false }).read,
  },
  'listen-book': {
    kind: 'action',
    section: 'navigation',
    surfaces: ['cover'],
    title: 'Listen',
    symbol: 'headphones',
    isVisible: ({ book }) => !!book && !!homeOpenTargets(book, { streams: false }).listen,
  },
  'share-book': {
    kind: 'action',
    section: 'navigation',
    surfaces: EVERYWHERE,
    title: 'Share book',
    symbol: 'square.and.arrow.up',
  },
  'add-to-list': {
    kind: 'family',
    section: 'library',
    surfaces: EVERYWHERE,
    submenuTitle: 'Lists',
    symbol: 'text.badge.plus',
    buildItems: buildListItems,
  },
  versions: {
    kind: 'family',
    section: 'library',
    surfaces: ['details'],
    submenuTitle: 'Versions',
    symbol: 'square.stack',
    buildItems: buildVersionItems,
  },
  downloads: {
    kind: 'family',
    section: 'downloads',
    surfaces: EVERYWHERE,
    submenuTitle: 'Downloads',
    symbol: 'arrow.down.circle',
    buildItems: buildDownloadItems,
  },
  'create-narration': {
    kind: 'action',
    section: 'downloads',
    surfaces: ['details'],
    title: (input) => createNarrationTitle(narrationState(input)),
    symbol: 'waveform',
    isVisible: (input) => narrationState(input).kind !== 'hidden',
  },
  'cancel-narration': {
    kind: 'action',
    section: 'downloads',
    surfaces: ['details'],
    symbol: 'xmark.circle',
    isDestructive: true,
    title: ({ book }) =>
      book?.narrationJob?.status === 'ERROR' ? 'Discard Failed Audio' : 'Stop Generating',
    isVisible: ({ book }) => !!book?.narrationJob,
  },
  'remove-narration': {
    kind: 'action',
    section: 'downloads',
    surfaces: ['cover', 'details'],
    title: 'Delete Generated Audio',
    symbol: 'trash',
    isDestructive: true,
    // Until the server's readaloud has replaced it, that download can be cancelled
    isVisible({ book }) {
      const copy = book && recordedCopy(book)
      return !!copy && !isDownloadActive(copy.readaloudDownloadStatus)
    },
  },
  'mark-finished': {
    kind: 'action',
    section: 'progress',
    surfaces: EVERYWHERE,
    title: 'Mark as finished',
    symbol: 'checkmark.circle',
    isDestructive: true,
    isVisible: ({ book }) => book?.status?.name !== 'Completed',
  },
  'reset-progress': {
    kind: 'action',
    section: 'progress',
    surfaces: EVERYWHERE,
    title: 'Mark as unread',
    symbol: 'arrow.counterclockwise',
    isDestructive: true,
    isVisible: ({ book }) => book?.status?.name === 'Reading' || book?.status?.name === 'Completed',
  },
  'edit-metadata': {
    kind: 'action',
    section: 'edit',
    surfaces: ['details'],
    title: 'Edit Metadata…',
    symbol: 'square.and.pencil',
    isDestructive: true,
  },
} satisfies Record<string, BookMenuEntry>

type Items = typeof BOOK_MENU_ITEMS
/** The items that do something themselves. Each needs a function that does it. */
export type BookMenuAction = {
  [Key in keyof Items]: Items[Key]['kind'] extends 'action' ? Key : never
}[keyof Items]

function buildNodes(key: string, entry: BookMenuEntry, input: BookMenuInput): BookMenuNode[] {
  const icon = { sfSymbol: entry.symbol }
  if (entry.kind === 'family') {
    const items = entry.buildItems(input)
    return items.length > 1
      ? [{ kind: 'submenu', key, title: entry.submenuTitle, icon, items }]
      : items.map((item) => ({ kind: 'item', item }))
  }
  if (entry.isVisible?.(input) === false) return []
  const title = typeof entry.title === 'function' ? entry.title(input) : entry.title
  return [
    {
      kind: 'item',
      item: { actionKey: key, title, icon, ...(entry.isDestructive && { isDestructive: true }) },
    },
  ]
}

export function buildBookMenuModel(input: BookMenuInput): BookMenuModel {
  const shown = Object.entries<BookMenuEntry>(BOOK_MENU_ITEMS).filter(([, entry]) =>
    entry.surfaces.includes(input.surface),
  )
  const sections = SECTIONS.flatMap(({ key, title }): BookMenuSection[] => {
    const nodes = shown.flatMap(([entryKey, entry]) =>
      entry.section === key ? buildNodes(entryKey, entry, input) : [],
    )
    if (!nodes.length) return []
    const hasTitle =
      input.surface === 'details' &&
      // The submenu already has this title
      !nodes.some((node) => node.kind === 'submenu' && node.key === 'downloads')
    return [{ key, title: hasTitle ? title : undefined, nodes }]
  })
  return { sections }
}

/** Returns all items of a menu, including those of submenus. */
export const listMenuItems = ({ sections }: BookMenuModel): BookMenuItem[] =>
  sections.flatMap(({ nodes }) => nodes.flatMap((node) => (node.kind === 'item' ? [node.item] : node.items)))
