import { type Kysely, sql } from 'kysely'
import { logger } from '#app/core/logging/logger.ts'
import { defaultPreferences, type GlobalPreferences } from '#app/core/preferences/default-preferences.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import { randomUUID } from '#app/platform/random.ts'
import { UNSEEN } from './connection/read-cache.ts'
import { isMissingTable } from './connection/sqlite-errors.ts'
import { db } from './handles.ts'
import type { Database } from './schema.ts'

export type StoredPreference = { name: string; value: unknown }

/** Rows read through `db` bring objects and lists parsed, and everything else as JSON text. */
const decoded = (value: unknown): unknown => (typeof value === 'string' ? JSON.parse(value) : value)

/** Returns name and value, or nothing for a damaged value, so that the other settings can still be read. */
export function readStoredPreference({ name, value }: StoredPreference): [name: string, value: unknown][] {
  try {
    return [[name, decoded(value)]]
  } catch (error) {
    logger.warn(`[preferences] the value stored for ${name} can't be read, so it is left out`, error)
    return []
  }
}

const kindOf = (value: unknown) => (Array.isArray(value) ? 'list' : isRecord(value) ? 'record' : 'single')

/** The text fields without which screens can't show an entry of these lists. */
const TEXTS_OF_ENTRIES: Record<string, string[]> = {
  colorThemes: ['name', 'foreground', 'background'],
  customFonts: ['name', 'filename', 'type'],
  soundsLike: ['word', 'sayAs'],
}
const withSoundEntries = (name: string, value: unknown): unknown =>
  Array.isArray(value) && name in TEXTS_OF_ENTRIES
    ? value.filter(
        (entry) =>
          isRecord(entry) && TEXTS_OF_ENTRIES[name]!.every((text) => typeof entry[text] === 'string'),
      )
    : value

/**
 * Whether a value has the type of the default. A number can replace "auto", and without a default anything is allowed.
 */
const isOfDefaultKind = (value: unknown, fallback: unknown): boolean =>
  (fallback ?? null) === null ||
  (kindOf(value) === kindOf(fallback) && typeof value === typeof fallback) ||
  (fallback === 'auto' && typeof value === 'number')

/** Removes damaged fields, so that the defaults replace them. */
const soundFields = (value: object, fallback: object): object =>
  Object.fromEntries(
    Object.entries(value).flatMap(([name, field]) =>
      isOfDefaultKind(field, (fallback as Record<string, unknown>)[name])
        ? [[name, withSoundEntries(name, field)]]
        : [],
    ),
  )

/**
 * Returns the stored values merged with the defaults, one level deep. Of rows with the same name, the last is used. A
 * value that should be a record or a list and isn't counts as damaged, because the app couldn't start with it. It may
 * come from another device or a backup.
 */
export function mergeStoredPreferences(rows: readonly StoredPreference[]): GlobalPreferences {
  const byDefault: Record<string, unknown> = defaultPreferences
  const merged = Object.fromEntries(
    Object.entries(byDefault).map(([name, value]) => [name, isRecord(value) ? { ...value } : value]),
  )
  for (const [name, value] of rows.flatMap(readStoredPreference)) {
    const fallback = byDefault[name]
    const kind = kindOf(fallback)
    if (kind === 'single') merged[name] = value
    else if (kindOf(value) !== kind)
      logger.warn(`[preferences] the value stored for ${name} is no ${kind}, so it is left out`)
    else if (kind === 'list') merged[name] = withSoundEntries(name, value)
    else merged[name] = { ...(fallback as object), ...soundFields(value as object, fallback as object) }
  }
  return merged as GlobalPreferences
}

let cached: Promise<GlobalPreferences> | undefined
/** The last write, which may be under way. */
let written: Promise<unknown> = Promise.resolve()

/** Call this after rows were changed by other means, as by a restored backup. */
export const invalidatePreferencesCache = (): void => {
  cached = undefined
}

/** All callers share one read until the next write. The result includes every change that was requested before it. */
export function getPreferences(): Promise<GlobalPreferences> {
  if (cached) return cached
  const reading: Promise<GlobalPreferences> = written
    .then(() => db.selectFrom('preferences').select(['name', 'value']).execute())
    .then((rows) => (cached === reading ? mergeStoredPreferences(rows) : getPreferences()))
    .catch((error: unknown) => {
      if (cached === reading) invalidatePreferencesCache()
      if (isMissingTable(error)) return mergeStoredPreferences([])
      throw error
    })
  return (cached = reading)
}

/** Returns the stored value, without the defaults. Rejects when there is none. */
export async function getPreference<Name extends keyof GlobalPreferences>(
  name: Name,
): Promise<GlobalPreferences[Name]> {
  const { value } = await db
    .selectFrom('preferences')
    .select('value')
    .where('name', '=', name)
    .executeTakeFirstOrThrow()
  return decoded(value) as GlobalPreferences[Name]
}

/** What the app notes for itself, at times with every place that is read. */
const isNote = (name: string) => name.startsWith('icloud') || name === 'formerServers'

/** A single statement, so that all of it is stored even if the page closes at once. Several rows can carry one name. */
async function store(handle: Kysely<Database>, values: object, isShown = false): Promise<void> {
  const rows = Object.entries(values).map(([name, value]) => [
    randomUUID(),
    name,
    JSON.stringify(value ?? null),
  ])
  const isUnseen = isShown || Object.keys(values).every(isNote)
  await sql`insert into preferences (uuid, name, value)
    select coalesce(stored.uuid, given.value ->> 0), given.value ->> 1, given.value ->> 2
    from json_each(${JSON.stringify(rows)}) given left join preferences stored on stored.name = given.value ->> 1
    where true on conflict (uuid) do update set value = excluded.value ${sql.raw(isUnseen ? UNSEEN : '')}`.execute(
    handle,
  )
}

function writing<T>(write: Promise<T>): Promise<T> {
  invalidatePreferencesCache()
  // Writes run one after another, so the last requested one ends last
  written = write.catch(() => {})
  return write
}

type ChangePreference = <Name extends keyof GlobalPreferences>(
  name: Name,
  change: (value: GlobalPreferences[Name]) => GlobalPreferences[Name],
) => Promise<void>
/** Runs a transaction that can change preferences too. Either all of it is written or nothing. */
export const transactWithPreferences = <T>(
  work: (transaction: Kysely<Database>, changeAlong: ChangePreference) => Promise<T>,
): Promise<T> =>
  writing(
    db.transaction().execute((transaction) =>
      work(transaction, async (name, change) => {
        const rows = await transaction
          .selectFrom('preferences')
          .select(['name', 'value'])
          .where('name', '=', name)
          .execute()
        await store(transaction, { [name]: change(mergeStoredPreferences(rows)[name]) })
      }),
    ),
  )
/** Changes a value that several tasks may change at the same time. `alongside` is written in the same transaction. */
export const changePreference = <Name extends keyof GlobalPreferences>(
  name: Name,
  change: (value: GlobalPreferences[Name]) => GlobalPreferences[Name],
  alongside: (transaction: Kysely<Database>) => Promise<unknown> = async () => {},
): Promise<void> =>
  transactWithPreferences(async (transaction, changeAlong) => {
    await changeAlong(name, change)
    await alongside(transaction)
  })
/** Writes all of the values or none. `isShown`: screens have them already. */
export const updatePreferences = (
  values: Partial<GlobalPreferences>,
  { isShown = false } = {},
): Promise<void> => writing(store(db, values, isShown))
export const updatePreference = <Name extends keyof GlobalPreferences>(
  name: Name,
  value: GlobalPreferences[Name],
): Promise<void> => updatePreferences({ [name]: value })
