import { createList, getLists } from '#app/database/shelves/reading-lists.ts'
import {
  getReadingAccount,
  LIST_ROLES,
  type ListMappings,
  type ListRole,
  mappingsWithoutList,
  type ReadingAccount,
  type ReadingAccountOptions,
  updateReadingAccountOptions,
} from './queries.ts'

/** The default names of the lists that are synced with a shelf. */
export const MAPPED_LIST_NAMES: Record<ListRole, string> = {
  wantToRead: 'To Be Read',
  paused: 'Paused',
  didNotFinish: 'Did Not Finish',
}

type NamedList = { uuid: string; name: string }

export const roleForList = (
  { listSync, listMappings }: ReadingAccountOptions,
  listUuid: string,
): ListRole | null => (listSync && LIST_ROLES.find((role) => listMappings[role] === listUuid)) || null

/** Returns the mappings with the list moved to one role, or to none. */
export const listMappingsForList = (
  mappings: ListMappings,
  listUuid: string,
  role: ListRole | null,
): ListMappings => ({
  ...(mappingsWithoutList(mappings, listUuid) ?? mappings),
  ...(role && { [role]: listUuid }),
})

/** Returns the first list with that name that no other role uses. */
function listNamed(
  lists: readonly NamedList[],
  name: string,
  mappings: ListMappings,
  role: ListRole,
): NamedList | null {
  const taken = new Set(LIST_ROLES.filter((other) => other !== role).map((other) => mappings[other]))
  const fold = (text: string) => text.trim().toLowerCase()
  return lists.find((list) => fold(list.name) === fold(name) && !taken.has(list.uuid)) ?? null
}

/** Finds lists by name for the roles that have no list, or whose list was deleted. */
export function adoptListsByName(mappings: ListMappings, lists: readonly NamedList[]): ListMappings {
  const adopted = { ...mappings }
  for (const role of LIST_ROLES)
    if (!lists.some(({ uuid }) => uuid === adopted[role]))
      adopted[role] = listNamed(lists, MAPPED_LIST_NAMES[role], adopted, role)?.uuid ?? null
  return adopted
}

const currentMappings = async (account: ReadingAccount) =>
  ((await getReadingAccount(account.uuid)) ?? account).options.listMappings

/** Returns the role's list. Uses or creates one when it has none. */
export async function ensureMappedList(account: ReadingAccount, role: ListRole): Promise<string> {
  const [mappings, lists] = await Promise.all([currentMappings(account), getLists()])
  const mapped = lists.find(({ uuid }) => uuid === mappings[role])
  if (mapped) return mapped.uuid
  const name = MAPPED_LIST_NAMES[role]
  const listUuid = listNamed(lists, name, mappings, role)?.uuid ?? (await createList(name))
  await updateReadingAccountOptions(account.uuid, { listMappings: { ...mappings, [role]: listUuid } })
  return listUuid
}

/** Returns the name of an existing list that suits the role. */
export const existingListFor = async (account: ReadingAccount, role: ListRole): Promise<string | null> =>
  listNamed(await getLists(), MAPPED_LIST_NAMES[role], await currentMappings(account), role)?.name ?? null
