import type { Kysely } from 'kysely'
import { db } from '#app/database/handles.ts'
import { decodeJsonObject } from '#app/database/json-columns.ts'
import type { Database, TableRow } from '#app/database/schema.ts'
import { TBR_LIST_UUID } from '#app/database/shelves/list-names.ts'
import { updateRows } from '#app/database/update-rows.ts'
import { createSerializer } from '#app/lib/async/serialized.ts'
import { randomUUID } from '#app/platform/random.ts'

/** The id of the only provider. */
export const HARDCOVER = 'hardcover'

/** The shelves of the account with which a list can be synced. If two have the same list, the first is used. */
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
const DEFAULT_READING_ACCOUNT_OPTIONS: Readonly<ReadingAccountOptions> = {
  progressSync: false,
  askReviewOnFinish: true,
  askMatchOnStart: true,
  finishTextDefault: 'account',
  listMappings: { wantToRead: TBR_LIST_UUID, paused: null, didNotFinish: null },
  listSync: true,
  listSetupDone: false,
}

/** Each field that is missing or of the wrong kind gets its default. */
function parseReadingAccountOptions(stored: unknown): ReadingAccountOptions {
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
  /** "needs-sign-in" after the provider has revoked the access. */
  state: 'linked' | 'needs-sign-in'
  options: ReadingAccountOptions
}
export type ReadingProfile = Pick<ReadingAccount, 'providerUserId' | 'username' | 'displayName' | 'avatarUrl'>

const decodeAccount = (row: TableRow<'readingAccount'>): ReadingAccount => ({
  ...row,
  scopes: row.scopes.split(' ').filter(Boolean),
  state: row.state === 'needs-sign-in' ? 'needs-sign-in' : 'linked',
  options: parseReadingAccountOptions(row.options),
})

/** Returns the oldest account first. */
export async function listReadingAccounts(handle: Kysely<Database> = db): Promise<ReadingAccount[]> {
  return (await handle.selectFrom('readingAccount').selectAll().orderBy('linkedAt').execute()).map(
    decodeAccount,
  )
}

export const getReadingAccount = async (uuid: string): Promise<ReadingAccount | null> =>
  (await listReadingAccounts()).find((account) => account.uuid === uuid) ?? null

/** Returns whether this is a usable Hardcover account, which doesn't need a new sign-in. */
export const isLinkedHardcover = ({ state }: ReadingAccount): boolean => state === 'linked'
export const linkedHardcoverAccount = async (): Promise<ReadingAccount | null> =>
  (await listReadingAccounts()).find(isLinkedHardcover) ?? null
/** Returns the account under which changes are queued, also while it needs a new sign-in. */
export async function hardcoverAccount(): Promise<ReadingAccount | null> {
  const accounts = await listReadingAccounts()
  return accounts.find(isLinkedHardcover) ?? accounts[0] ?? null
}

/** Stores an account. A user who signs in again keeps the account's uuid and options. */
export async function upsertReadingAccount({
  scopes,
  ...profile
}: ReadingProfile & { provider: string; scopes: string[] }): Promise<ReadingAccount> {
  const fields = {
    ...profile,
    scopes: scopes.join(' '),
    state: 'linked',
    updatedAt: Date.now(),
  }
  const row = await db
    .insertInto('readingAccount')
    .values({ ...fields, uuid: randomUUID(), linkedAt: fields.updatedAt })
    .onConflict((conflict) => conflict.columns(['provider', 'providerUserId']).doUpdateSet(fields))
    .returningAll()
    .executeTakeFirstOrThrow()
  return decodeAccount(row)
}

export async function setReadingAccountState(uuid: string, state: ReadingAccount['state']): Promise<void> {
  await updateRows(db, 'readingAccount', { uuid }, { state, updatedAt: Date.now() })
}

const serialized = createSerializer()

/** Replaces the given fields as a whole. Patches of one account run one after another, so that none is lost. */
export const updateReadingAccountOptions = (
  uuid: string,
  patch: Partial<ReadingAccountOptions>,
): Promise<ReadingAccount | null> =>
  serialized(uuid, async () => {
    const account = await getReadingAccount(uuid)
    if (!account) return null
    const options = { ...account.options, ...patch }
    const updatedAt = Date.now()
    await updateRows(db, 'readingAccount', { uuid }, { options: JSON.stringify(options), updatedAt })
    return { ...account, options, updatedAt }
  })

export async function deleteReadingAccount(uuid: string): Promise<void> {
  await db.deleteFrom('readingAccount').where('uuid', '=', uuid).execute()
}

/** Returns the mappings without the list, or null when it wasn't in them. */
export function mappingsWithoutList(mappings: ListMappings, listUuid: string): ListMappings | null {
  const roles = LIST_ROLES.filter((role) => mappings[role] === listUuid)
  return roles.length ? { ...mappings, ...Object.fromEntries(roles.map((role) => [role, null])) } : null
}

/** Removes a deleted list from the accounts' mappings. */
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
