import { isEqual } from 'es-toolkit/predicate'
import { writeTabValue } from '#app/platform/storage/tab-storage.ts'
import { onAction, startAppListening } from '#app/store/listening.ts'
import { libraryReadEndpoints } from './index-endpoints.ts'
import { LIBRARY_VIEW_KEY, libraryView, setSourceFilter } from './slice.ts'

export function startLibraryViewListeners(): void {
  startAppListening({
    predicate: (_action, now, before) =>
      now.library !== before.library && !isEqual(libraryView(now.library), libraryView(before.library)),
    effect: (_action, api) => writeTabValue(LIBRARY_VIEW_KEY, libraryView(api.getState().library)),
  })
  // A filter for a server that was removed or switched off, here or on another device, would show an empty library
  onAction(libraryReadEndpoints.endpoints.listLibraryServerUuids.matchFulfilled, ({ payload }, api) => {
    const { sourceFilter } = api.getState().library
    if (sourceFilter && !payload.includes(sourceFilter)) api.dispatch(setSourceFilter(null))
  })
}
