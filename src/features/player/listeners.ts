import { isEqual } from 'es-toolkit/predicate'
import { getBookPreferences } from '#app/database/book-preferences.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { bookDetailPressed } from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'
import { preferenceEndpoints } from '#app/store/preference-endpoints.ts'

const views = [
  { mode: 'text', scope: 'chapter' },
  { mode: 'text', scope: 'book' },
  { mode: 'audio', scope: 'chapter' },
  { mode: 'audio', scope: 'book' },
] as const

/** Only a readaloud goes on to the audio views. */
export function nextDetailView(current: unknown, format: BookFormat) {
  const cycle = format === 'readaloud' ? views : views.slice(0, 2)
  return cycle[cycle.findIndex((view) => isEqual(view, current ?? views[0])) + 1] ?? views[0]
}

export function startDetailViewListeners(): void {
  onAction(bookDetailPressed, async ({ payload: { bookUuid, format } }, listener) => {
    listener.unsubscribe()
    try {
      const value = nextDetailView((await getBookPreferences(bookUuid)).detailView, format)
      const write = preferenceEndpoints.endpoints.updateBookPreference.initiate({
        bookUuid,
        name: 'detailView',
        value,
      })
      await listener.dispatch(write).unwrap()
    } finally {
      listener.subscribe()
    }
  })
}
