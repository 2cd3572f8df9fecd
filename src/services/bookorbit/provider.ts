import type { Provider } from '#app/services/providers.ts'
import {
  prepareOrbitHighlight,
  queueOrbitAnnotation,
  unplacedOrbitHighlights,
  unsentOrbitHighlights,
} from './library/annotation-rows.ts'
import { syncOrbitAnnotations } from './library/annotation-sync.ts'
import { refreshBookOrbitBook } from './library/details.ts'
import { bookOrbitDownloader } from './library/download.ts'
import { bookOrbitMetadata } from './library/metadata.ts'
import { bookOrbitProgress } from './library/progress.ts'
import { keepStreamSignedIn, openBookOrbitStream, synthesizeBookOrbitManifest } from './library/streams.ts'
import { runBookOrbitSync } from './library/sync.ts'
import { bookOrbitClient } from './session.ts'
import { bookOrbitSignIn } from './sign-in.ts'

export const provider: Provider = {
  async sync(serverUuid, dispatch, { force } = {}) {
    if (!(await runBookOrbitSync(dispatch, serverUuid, force)))
      throw new Error('The BookOrbit library sync failed.')
  },
  async beforeDelete({ uuid }) {
    const client = await bookOrbitClient(uuid)
    // A server that doesn't answer must not hold up its removal
    void client.logout().catch(() => {})
  },
  accessToken: async (serverUuid) => (await bookOrbitClient(serverUuid)).accessToken(),
  signIn: bookOrbitSignIn,
  download: bookOrbitDownloader,
  progress: bookOrbitProgress,
  metadata: bookOrbitMetadata,
  highlights: {
    prepareNew: prepareOrbitHighlight,
    queueChange: queueOrbitAnnotation,
    sync: syncOrbitAnnotations,
    unplaced: unplacedOrbitHighlights,
    unsent: unsentOrbitHighlights,
  },
  audioManifest: synthesizeBookOrbitManifest,
  openStream: openBookOrbitStream,
  async afterAudioOpen({ serverUuid }, dispatch) {
    if (serverUuid) keepStreamSignedIn(serverUuid, dispatch)
  },
  async refreshBook({ uuid }, { serverBookUuid }) {
    await refreshBookOrbitBook(uuid, Number(serverBookUuid))
    return true
  },
}
