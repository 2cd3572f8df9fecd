import type { Kysely } from 'kysely'
import { db } from '#app/database/handles.ts'
import { decodeJsonObject } from '#app/database/json-columns.ts'
import { TBR_LIST_UUID } from '#app/database/shelves/list-names.ts'
import type { Database, TableRow } from '#app/database/schema.ts'

/** What a list can stand for with an account; where two claim one list, the first does. */
export const LIST_ROLES = ['wantToRead', 'paused', 'didNotFinish'] as const
export type ListRole = (typeof LIST_ROLES)[number]
export type ListMappings = Record<ListRole, string | null>

export type ReadingAccountOptions = {
  progressSync: boolean
  askReviewOnFinish: boolean
  askMatchOnStart: boolean
  finishTextDefault: 'account' | 'note' | 'review'
  listMappings: ListMappings
  listSync: boolean
  listSetupDone: boolean
}
export const DEFAULT_READING_ACCOUNT_OPTIONS: Readonly<ReadingAccountOptions> = {
  progressSync: false,
  askReviewOnFinish: true,
  askMatchOnStart: true,
  finishTextDefault: 'account',
  listMappings: { wantToRead: TBR_LIST_UUID, paused: null, didNotFinish: null },
  listSync: true,
  listSetupDone: false,
}

/** Each field that is missing or of the wrong kind gets its default. */
export function parseReadingAccountOptions(stored: unknown): ReadingAccountOptions {
  const given = decodeJsonObject(stored) ?? {}
  const defaults = DEFAULT_READING_ACCOUNT_OPTIONS
  const flag = (
    name: 'progressSync' | 'askReviewOnFinish' | 'askMatchOnStart' | 'listSync' | 'listSetupDone',
  ) => (typeof given[name] === 'boolean' ? given[name] : defaults[name])
  const lists = decodeJsonObject(given['listMappings']) ?? {}
  const listOf = (role: ListRole) => {
    if (!Object.hasOwn(lists, role)) return defaults.listMappings[role]
    return typeof lists[role] === 'string' ? lists[role] : null
  }
  return {
    progressSync: flag('progressSync'),
    askReviewOnFinish: flag('askReviewOnFinish'),
    askMatchOnStart: flag('askMatchOnStart'),
    finishTextDefault:
      (['note', 'review'] as const).find((each) => each === given['finishTextDefault']) ?? 'account',
    listMappings: {
      wantToRead: listOf('wantToRead'),
      paused: listOf('paused'),
      didNotFinish: listOf('didNotFinish'),
    },
    listSync: flag('listSync'),
    listSetupDone: flag('listSetupDone'),
  }
}

export type ReadingAccount = Omit<TableRow<'readingAccount'>, 'scopes' | 'state' | 'options'> & {
  scopes: string[]
  /** "needs-sign-in" once the provider has refused what was agreed. */
  state: 'linked' | 'needs-sign-in'
  options: ReadingAccountOptions
}
/** The oldest first. */
export async function listReadingAccounts(handle: Kysely<Database> = db): Promise<ReadingAccount[]> {
  const accounts = await handle.selectFrom('readingAccount').selectAll().orderBy('linkedAt').execute()
  return accounts.map((account) => ({
    ...account,
    scopes: account.scopes.split(' ').filter(Boolean),
    state: account.state === 'needs-sign-in' ? 'needs-sign-in' : 'linked',
    options: parseReadingAccountOptions(account.options),
  }))
}

/** Null when the list stood for nothing. */
export function mappingsWithoutList(mappings: ListMappings, listUuid: string): ListMappings | null {
  const roles = LIST_ROLES.filter((role) => mappings[role] === listUuid)
  return roles.length ? { ...mappings, ...Object.fromEntries(roles.map((role) => [role, null])) } : null
}

/** After a list was deleted. */
export async function unlinkDeletedList(listUuid: string, handle: Kysely<Database> = db): Promise<void> {
  for (const { uuid, options } of await listReadingAccounts(handle)) {
    const listMappings = mappingsWithoutList(options.listMappings, listUuid)
    if (listMappings)
      await handle
        .updateTable('readingAccount')
        .set({ options: JSON.stringify({ ...options, listMappings }), updatedAt: Date.now() })
        .where('uuid', '=', uuid)
        .execute()
  }
}
