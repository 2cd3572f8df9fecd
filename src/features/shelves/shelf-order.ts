import { uniq } from 'es-toolkit/array'
import { TBR_LIST_UUID } from '#app/database/shelves/list-names.ts'

const HOME_SHELF_KEYS = [
  'on-device',
  'currently-reading',
  'next-up',
  'your-series',
  'completed',
  'recently-added',
  'new-episodes',
  'serials',
  'podcasts',
] as const
export type HomeShelfKey = (typeof HOME_SHELF_KEYS)[number]

export const HOME_SHELF_LABELS: Record<HomeShelfKey, string> = {
  'on-device': 'On This Device',
  'currently-reading': 'Currently Reading',
  'next-up': 'Next Up',
  'your-series': 'Your Series',
  completed: 'Finished',
  'recently-added': 'Recently Added',
  'new-episodes': 'New Episodes',
  serials: 'Serials',
  podcasts: 'Podcasts',
}

const LIST_PREFIX = 'list::'
export const listShelfKey = (listUuid: string): string => LIST_PREFIX + listUuid
export const parseListShelfKey = (key: string): string | null =>
  key.startsWith(LIST_PREFIX) ? key.slice(LIST_PREFIX.length) : null
export const isHomeShelfKey = (key: string): key is HomeShelfKey => Object.hasOwn(HOME_SHELF_LABELS, key)

const normalizeHomeShelfOrder = (keys: readonly string[]): string[] =>
  uniq(keys.filter((key) => isHomeShelfKey(key) || key.startsWith(LIST_PREFIX)))

function defaultHomeShelfOrder(shelfLayout: string | undefined, listKeys: readonly string[]): string[] {
  const books = ['on-device', 'recently-added', 'serials', 'new-episodes', 'podcasts', 'completed']
  const preset =
    shelfLayout === 'activity-first'
      ? ['your-series', 'next-up', ...books]
      : [...books, 'next-up', 'your-series']
  // A shelf that the preset doesn't name comes after it
  const all = [...preset, ...HOME_SHELF_KEYS, ...listKeys]
  return uniq(['currently-reading', listShelfKey(TBR_LIST_UUID), ...all])
}

/** Returns the shelves in the user's order, then those it doesn't name. Lists that aren't on Home are left out. */
export const resolveShelfOrder = (
  { shelfLayout, shelfOrder = [] }: { shelfLayout?: string; shelfOrder?: readonly string[] },
  listKeys: readonly string[],
): string[] =>
  normalizeHomeShelfOrder([...shelfOrder, ...defaultHomeShelfOrder(shelfLayout, listKeys)]).filter(
    (key) => isHomeShelfKey(key) || listKeys.includes(key),
  )

export const listsOnHome = <List extends { showOnHome: number; sortOrder: number }>(
  lists: readonly List[] = [],
): List[] => lists.filter(({ showOnHome }) => showOnHome === 1).toSorted((a, b) => a.sortOrder - b.sortOrder)
