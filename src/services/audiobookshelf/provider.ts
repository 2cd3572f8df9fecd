import type { Provider } from '#app/services/providers.ts'
import { absSignIn } from './auth.ts'
import { absAuthorInfo, refreshAbsBook } from './book-info.ts'
import { absDownloader } from './download.ts'
import { absMetadata } from './metadata.ts'
import { absProgress } from './progress.ts'
import { absEpisodeAddresses, absPodcastManifest, openAbsStream, synthesizeAbsManifest } from './stream.ts'
import { runAbsSync } from './sync-endpoints.ts'

export const provider: Provider = {
  sync: runAbsSync,
  signIn: absSignIn,
  download: absDownloader,
  progress: absProgress,
  metadata: absMetadata,
  audioManifest: synthesizeAbsManifest,
  openStream: openAbsStream,
  podcastManifest: absPodcastManifest,
  episodeAddresses: absEpisodeAddresses,
  refreshBook: refreshAbsBook,
  authorInfo: absAuthorInfo,
}
