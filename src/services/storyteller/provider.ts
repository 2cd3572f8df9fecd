import type { Provider } from '#app/services/providers.ts'
import { storytellerDownloader } from './download.ts'
import { storytellerMetadata } from './metadata.ts'
import { storytellerProgress } from './progress.ts'
import { openStorytellerStream, synthesizeStorytellerManifest } from './stream-manifest.ts'
import { syncStorytellerBooks } from './sync.ts'

export const provider: Provider = {
  sync: syncStorytellerBooks,
  audioManifest: synthesizeStorytellerManifest,
  openStream: openStorytellerStream,
  download: storytellerDownloader,
  progress: storytellerProgress,
  metadata: storytellerMetadata,
}
