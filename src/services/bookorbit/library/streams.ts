import { getNetworkPath } from '#app/core/native/device-facts.ts'
import { buildAudiobookManifest, getOverlayAudioStarts } from '#app/core/native/native-player.ts'
import { reportableError, reportWarning } from '#app/core/reporting/reportable-error.ts'
import { readRow } from '#app/database/read-row.ts'
import { storeStreamedText, storeStreamManifest } from '#app/database/storage/stream-manifests.ts'
import { openLog } from '#app/features/playback/open/open-context.ts'
import { registerAndroidStreamAuth } from '#app/features/playback/open/stream-auth.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { failureCodeOf } from '#app/lib/errors/failure-code.ts'
import { buildReadaloudAudioToc, hasPlayableReadingOrder } from '#app/lib/publication/audio-toc.ts'
import type { AudiobookManifest } from '#app/lib/publication/manifests.ts'
import { bookOrbitClient } from '#app/services/bookorbit/session.ts'
import type { StreamOpening, StreamRequest } from '#app/services/providers.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { readiumAudioManifest } from './audio-manifest.ts'
import { requestOrbitAudio } from './present-book.ts'
import { findOrbitCopy, type OrbitCopy } from './queries.ts'
import {
  openOrbitReadaloudStream,
  orbitNarrationUrl,
  type OrbitReadaloudStream,
  OrbitStreamTimeoutError,
} from './readaloud-stream.ts'

async function storeOrbitManifest(
  bookUuid: string,
  { serverUuid, remoteId }: OrbitCopy,
): Promise<AudiobookManifest> {
  const client = await bookOrbitClient(serverUuid)
  const audio = await requestOrbitAudio(client, serverUuid, remoteId)
  const manifest = readiumAudioManifest(client.baseUrl, audio, false)
  await storeStreamManifest(bookUuid, manifest)
  return manifest
}

/** Stores the tracks and chapters of an audiobook that isn't downloaded. Returns whether it did. */
export async function synthesizeBookOrbitManifest(bookUuid: string, force: boolean): Promise<boolean> {
  const copy = await findOrbitCopy(bookUuid)
  const row = await readRow('audiobook', { bookUuid }, 'manifest', 'chaptersSyncedAt', 'downloadStatus')
  if (!copy || !row || row.downloadStatus === 'DOWNLOADED') return false
  if (!force && row.chaptersSyncedAt && row.manifest) return false
  await storeOrbitManifest(bookUuid, copy)
  return true
}

const STREAM_FAILURES = {
  offline: "You're offline. Download it to read offline.",
  slow: 'BookOrbit is too slow right now. Try again.',
  failed: "Couldn't open it from BookOrbit. Try again.",
}

function streamFailure(bookUuid: string, error: unknown): StreamOpening {
  openLog.warn('BookOrbit readaloud stream failed to open', { bookUuid, error: syncErrorMessage(error) })
  const outcome = !getNetworkPath().isOnline
    ? 'offline'
    : error instanceof OrbitStreamTimeoutError
      ? 'slow'
      : 'failed'
  if (outcome !== 'offline')
    reportWarning(
      reportableError('OrbitStreamOpenFailed', error, {
        tags: { 'stream.outcome': outcome, 'stream.source': 'bookorbit' },
        fingerprint: ['orbit-stream-open-failed', outcome],
      }),
    )
  return { status: 'failed', message: STREAM_FAILURES[outcome], cause: `stream-${outcome}` }
}

async function listNarration(bookUuid: string, stream: OrbitReadaloudStream): Promise<StreamOpening> {
  const manifest: AudiobookManifest = await buildAudiobookManifest(bookUuid)
  if (!hasPlayableReadingOrder(manifest)) return { status: 'unavailable' }
  const toc = manifest.toc?.length
    ? manifest.toc
    : buildReadaloudAudioToc(
        manifest.readingOrder,
        stream.epub.toc,
        (await getOverlayAudioStarts(bookUuid)).starts,
      )
  return {
    status: 'ready',
    manifest: { ...manifest, toc },
    updated: true,
    trackUri: (href) => orbitNarrationUrl(stream, href),
  }
}

export async function openBookOrbitStream({ server, book, format }: StreamRequest): Promise<StreamOpening> {
  if (!book.opdsEntryId) return { status: 'unavailable' }
  const { uuid: bookUuid } = book
  const { uuid: serverUuid, baseUrl: serverBaseUrl } = server
  const remoteId = Number(book.opdsEntryId)
  if (format === 'audiobook')
    return {
      status: 'ready',
      manifest: await storeOrbitManifest(bookUuid, { serverUuid, remoteId }),
      updated: true,
    }
  openLog.info('opening readaloud from BookOrbit', { bookUuid })
  return openOrbitReadaloudStream({ bookUuid, serverUuid, serverBaseUrl, remoteBookId: remoteId }).then(
    async (stream) => {
      await storeStreamedText(bookUuid, stream.epub)
      return listNarration(bookUuid, stream)
    },
    (error: unknown) => {
      if (failureCodeOf(error) === 'gone') throw error
      if (failureCodeOf(error) === 'signInNeeded') return { status: 'signedOut' }
      return streamFailure(bookUuid, error)
    },
  )
}

/** Shorter than the time before expiry at which a token is renewed. */
const STREAM_TOKEN_CHECK_MS = 20_000
let streamTokenTimer: ReturnType<typeof setInterval> | undefined

/**
 * Passes a new access token to the player before the old one expires, as long as it plays the server's tracks. A token
 * is valid for minutes, and a book lasts hours.
 */
export function keepStreamSignedIn(serverUuid: string, dispatch: AppDispatch): void {
  clearInterval(streamTokenTimer)
  streamTokenTimer = setInterval(() => {
    const tracks = dispatch((_, getState) => getState().playback.tracks)
    if (tracks.some(({ streamAuth }) => streamAuth?.serverUuid === serverUuid))
      void registerAndroidStreamAuth(tracks)
    else clearInterval(streamTokenTimer)
  }, STREAM_TOKEN_CHECK_MS)
}
