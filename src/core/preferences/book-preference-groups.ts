import type { GlobalPreferences } from './default-preferences.ts'

/** Groups of preferences that the user can reset, or make the default, together. */
export const BOOK_PREFERENCE_GROUP_KEYS = {
  text: ['typography', 'layout', 'voduro'],
  audio: ['audio'],
} as const satisfies Record<string, (keyof GlobalPreferences)[]>
export type BookPreferenceGroup = keyof typeof BOOK_PREFERENCE_GROUP_KEYS
type GroupKey = (typeof BOOK_PREFERENCE_GROUP_KEYS)[BookPreferenceGroup][number]

/** A book keeps only the fields that differ from the global value when they are set. */
type Overrides = { [Name in GroupKey]?: Partial<GlobalPreferences[Name]> }
export type BookPreferences = Overrides & { readingDirection?: unknown; [name: string]: unknown }
/** The values before a change of a whole group, for undoing it. */
export type BookGroupSnapshot = { global: Partial<GlobalPreferences>; book: Overrides }

const overridden = (book: BookPreferences, group: BookPreferenceGroup) =>
  BOOK_PREFERENCE_GROUP_KEYS[group].filter((name) => book[name])

export const snapshotBookGroup = (
  global: GlobalPreferences,
  book: BookPreferences,
  group: BookPreferenceGroup,
): BookGroupSnapshot => ({
  global: Object.fromEntries(BOOK_PREFERENCE_GROUP_KEYS[group].map((name) => [name, global[name]])),
  book: Object.fromEntries(overridden(book, group).map((name) => [name, book[name]])),
})

const present = (fields: object) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined))
/** Returns the global values with those of the book applied. */
export const bookGroupAsDefaults = (
  global: GlobalPreferences,
  book: BookPreferences,
  group: BookPreferenceGroup,
): Partial<GlobalPreferences> =>
  Object.fromEntries(
    overridden(book, group).map((name) => [name, { ...global[name], ...present(book[name]!) }]),
  )

/** The reader's settings with a renamed or deleted page theme replaced, or nothing when they don't name it. */
export function rewritePageThemeOverride(
  value: BookPreferences['voduro'] | null,
  from: string,
  to: string | null,
): BookPreferences['voduro'] {
  const named = (['pageLightTheme', 'pageDarkTheme'] as const).filter((key) => value?.[key] === from)
  if (named.length) return { ...value, ...Object.fromEntries(named.map((key) => [key, to])) }
}

/**
 * Returns what a book stores: only the fields that differ from its base, so that the others follow changes of the base.
 */
export function perBookOverride<Fields extends object>(
  base: Fields,
  changed: Partial<Fields>,
): Partial<Fields> {
  const override: Partial<Fields> = {}
  for (const field in changed)
    if (changed[field] !== undefined && !Object.is(changed[field], base[field]))
      override[field] = changed[field]
  return override
}
