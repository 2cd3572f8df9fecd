import { useMemo } from 'react'
import { useLinkedHardcoverAccount } from './endpoints.ts'
import { LIST_ROLES, type ListRole, type ReadingAccountOptions } from './queries.ts'

/** The names that the service uses. */
export const SHELF_TITLES: Record<ListRole, string> = {
  wantToRead: 'Want to Read',
  paused: 'Paused',
  didNotFinish: 'Did Not Finish',
}
type TitleByList = Readonly<Record<string, string>>

/** Returns the lists that are synced with a shelf of the account, and that shelf's title. */
export function syncedListTitles({ listSync, listMappings }: ReadingAccountOptions): TitleByList {
  const titles: Record<string, string> = {}
  for (const role of LIST_ROLES) {
    const list = listSync && listMappings[role]
    if (list) titles[list] ??= SHELF_TITLES[role]
  }
  return titles
}

/** Returns the lists for screens that show "Syncs with … as …". */
export function useSyncedLists(): { providerName: string; byList: TitleByList } {
  const options = useLinkedHardcoverAccount()?.options
  const byList = useMemo(() => (options ? syncedListTitles(options) : {}), [options])
  return { providerName: 'Hardcover', byList }
}
