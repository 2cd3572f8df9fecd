/**
 * Syncing between devices runs above the library, which only asks for it after a change that the reader made here.
 * Whoever syncs says how, and may not have started yet: its first pass finds everything.
 */
type Synced = 'statuses' | 'lists'
const schedules = new Map<Synced, () => void>()

export const registerSyncPush = (what: Synced, schedule: () => void): void =>
  void schedules.set(what, schedule)
export const scheduleSyncPush = (what: Synced): void => schedules.get(what)?.()
