import { isEqual } from 'es-toolkit/predicate'
import { writeTabValue } from '#app/platform/storage/tab-storage.ts'
import { startAppListening } from '#app/store/listening.ts'
import { LIBRARY_VIEW_KEY, libraryView } from './slice.ts'

export function startLibraryViewListeners(): void {
  startAppListening({
    predicate: (_action, now, before) =>
      now.library !== before.library && !isEqual(libraryView(now.library), libraryView(before.library)),
    effect: (_action, api) => writeTabValue(LIBRARY_VIEW_KEY, libraryView(api.getState().library)),
  })
}
