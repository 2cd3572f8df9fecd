import type { Provider } from '#app/services/providers.ts'
import { reindexStorytellerBooks, syncStorytellerBooks } from '#app/services/storyteller/sync.ts'
import { lecternCloudDownloader } from './download.ts'

/** The hosted book server speaks the Storyteller interface, but its books don't stream. */
export const provider: Provider = {
  sync: syncStorytellerBooks,
  reindex: reindexStorytellerBooks,
  download: lecternCloudDownloader,
}
