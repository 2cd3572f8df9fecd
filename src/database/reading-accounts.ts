import { db } from './handles.ts'
import { decodeJsonObject } from './json-columns.ts'
import { TBR_LIST_UUID } from './library/reading-lists.ts'

/** Which list stands for which status of an account. An account that was never asked maps one of them. */
type ListMappings = Record<string, string | null>
const defaultListMappings: ListMappings = { wantToRead: TBR_LIST_UUID }

/** Null when the list stood for nothing. */
export function mappingsWithoutList(mappings: ListMappings, listUuid: string): ListMappings | null {
  if (!Object.values(mappings).includes(listUuid)) return null
  return Object.fromEntries(
    Object.entries(mappings).map(([role, list]) => [role, list === listUuid ? null : list]),
  )
}

/** After a list was deleted. */
export async function unlinkDeletedList(listUuid: string): Promise<void> {
  const accounts = await db.selectFrom('readingAccount').select(['uuid', 'options']).execute()
  for (const account of accounts) {
    const options = decodeJsonObject(account.options) ?? {}
    const stored = decodeJsonObject(options['listMappings']) as ListMappings | null
    const listMappings = mappingsWithoutList({ ...defaultListMappings, ...stored }, listUuid)
    if (listMappings)
      await db
        .updateTable('readingAccount')
        .set({ options: JSON.stringify({ ...options, listMappings }), updatedAt: Date.now() })
        .where('uuid', '=', account.uuid)
        .execute()
  }
}
