import { noop } from 'es-toolkit/function'
import { findStartInTracks, resolveVoduroLocatorForClip } from '#app/core/native/clips.ts'
import { getPlaybackSnapshot, nativePlayer } from '#app/core/native/native-player.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { getBookPosition } from '#app/database/positions/positions.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { readEffectiveAudio, skipIntervalsOf } from '#app/features/playback/cached-reads.ts'
import type { MediaSurfaceKind } from '#app/features/playback/open-request.ts'
import {
  audioTrackChanged,
  playerQueued,
  playerSessionRecovered,
  publicationReady,
} from '#app/features/playback/playback-slice.ts'
import { indexOfTrack, isAudioFormat, summarizeTrack } from '#app/features/playback/track-records.ts'
import { serversAnswered } from '#app/features/positions/server-sync/listeners.ts'
import { resolveResumeSeek } from '#app/features/positions/start-places.ts'
import { playAt } from '#app/features/readalong/linked-seek.ts'
import { voduroDiag } from '#app/features/reader/diagnostics.ts'
import { rehostPlexUrl } from '#app/lib/addresses/rehost-plex-url.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import { playerClipChanged } from '#app/store/actions.ts'
import { beginPlaying, movePausedPlayer } from './begin-playing.ts'
import { bookOpenFailed } from './failures.ts'
import type { LazyStream } from './manifests.ts'
import { type AudioOpenContext, ensurePublicationOpen, openLog } from './open-context.ts'
import { seedVoduroFromDurablePosition } from './start-place.ts'
import { registerAndroidStreamAuth } from './stream-auth.ts'
import { generateTracks } from './tracks.ts'

/** A place that is closer than this to the player's needs no seek. */
const SAME_PLACE_SECONDS = 2

const trackMatchesRequest = (
  track: PlayerTrack | null | undefined,
  bookUuid: string,
  format: BookFormat,
): boolean => track?.bookUuid === bookUuid && isAudioFormat(track.format) && track.format === format

/** False for a stream address that still names a host the server has left. */
const onCurrentStreamingHost = (uri: string | null | undefined, host: string | null | undefined): boolean =>
  !uri || !host || (rehostPlexUrl(uri, host) ?? uri) === uri

function decideSessionReuse(facts: {
  activeNativeTrackMatchesRequest: boolean
  nativePlayerHealthy: boolean
  surface: MediaSurfaceKind
  previousTracksMatchRequest: boolean
}) {
  const reuse =
    facts.activeNativeTrackMatchesRequest && (facts.nativePlayerHealthy || facts.surface === 'read')
  return { reuse, hydrateTracks: reuse && !facts.previousTracksMatchRequest }
}

async function isPlayerHealthy(open: AudioOpenContext): Promise<boolean> {
  for (let attempt = 1; Number.isNaN(await nativePlayer.getPosition()); attempt++) {
    if (attempt === 5) {
      openLog.warn('native player unhealthy (position=NaN after retries)')
      return false
    }
    await open.delay(100)
  }
  return true
}

/** Whether the player has this book's audio already, in a usable state. */
export async function decideSession(open: AudioOpenContext, streamingHost: string | null) {
  const { bookUuid, format, surface, previous } = open
  const nativeTrack = await nativePlayer.getCurrentTrack()
  const activeNativeTrack = nativeTrack && summarizeTrack(nativeTrack)
  openLog.info('native currentTrack', { activeNativeTrack })
  const matches =
    trackMatchesRequest(nativeTrack, bookUuid, format) &&
    onCurrentStreamingHost(nativeTrack?.uri, streamingHost)
  const facts = {
    activeNativeTrackMatchesRequest: matches,
    nativePlayerHealthy: matches && (await isPlayerHealthy(open)),
    previousTracksMatchRequest:
      previous.tracks.length > 0 &&
      previous.tracks.every((track) => trackMatchesRequest(track, bookUuid, format)),
    surface,
  }
  const { reuse, hydrateTracks } = decideSessionReuse(facts)
  const isSameRequestedSession =
    previous.currentlyPlayingBookUuid === bookUuid && previous.currentlyPlayingFormat === format
  const details = { shouldReuseCurrentSession: reuse, ...facts, isSameRequestedSession, activeNativeTrack }
  openLog.warn('reuse decision', details)
  if (isSameRequestedSession && !reuse)
    openLog.warn('session mismatch detected; reloading authoritative tracks', details)
  if (!isSameRequestedSession && reuse)
    openLog.warn("the store's and the player's sessions drifted apart; trusting the player", details)
  return { reuse, hydrateTracks, nativeTrack }
}

/** Starts the reader at the sentence being spoken, or at the stored place while nothing plays. */
async function preSeedReader(open: AudioOpenContext) {
  const { bookUuid, dispatch } = open
  const clip = (await nativePlayer.getIsPlaying()) ? await nativePlayer.getCurrentClip() : null
  if (!clip) {
    await seedVoduroFromDurablePosition(open, await getBookPosition(bookUuid))
    return
  }
  const locator = await resolveVoduroLocatorForClip(bookUuid, clip)
  voduroDiag('readaloud.preSeed', {
    positionable: locator !== null,
    fragment: locator?.locations?.fragments?.[0] ?? null,
    href: locator?.href ?? clip.locator?.href ?? null,
    clipTextResource: clip.textResource,
    clipFragmentId: clip.fragmentId,
    clipRelativeUrl: clip.relativeUrl,
  })
  dispatch(playerClipChanged({ clip: locator ? { ...clip, locator } : clip }))
}

async function prepareReader(open: AudioOpenContext, book: EntryBook, stream: LazyStream | null) {
  const { bookUuid, format, surface } = open
  if (stream) {
    if ((await stream()).status !== 'ready')
      openLog.warn('reuse path: BookOrbit stream not open', { bookUuid })
  } else
    await ensurePublicationOpen(bookUuid, format).catch(async (error: unknown) => {
      const report = await bookOpenFailed(book, format, 'reuse-open-publication', error)
      openLog.error('reuse path: openPublication failed', { bookUuid, surface }, report)
    })
  open.throwIfSuperseded()
  await preSeedReader(open).catch(noop)
}

async function rebuildQueue(
  { bookUuid, format }: AudioOpenContext,
  book: EntryBook,
  stream: LazyStream | null,
) {
  const opening = await stream?.()
  if (opening && opening.status !== 'ready') return []
  const tracks = await generateTracks(book, format, opening)
  openLog.info('hydrated tracks for reuse', { bookUuid, format, trackCount: tracks.length })
  return tracks
}

/**
 * Returns the position in the player's tracks for a requested one. If it was saved while the book was streamed, its
 * track has another name in the download, and it is found by its fraction of the book. Without one, the player stays
 * where it is, because a jump to the start would replace the stored position.
 */
function findRequestedSeek(seekToHref: string, { position }: EntryBook, tracks: readonly PlayerTrack[]) {
  const stored = tracks[0]?.format === 'audiobook' ? position?.locator : null
  const approxResume = stored && findStartInTracks(stored, tracks)
  const seek = resolveResumeSeek({ seekToHref, completed: false, approxResume, tracks })
  const isLoaded = tracks.some(({ relativeUri }) => relativeUri === seek?.relativeUri)
  return isLoaded && seek?.reason !== 'seekToHref-fallback-0' ? seek : null
}

/** Opens the book on the audio that the player holds, without interrupting it. */
export async function reuseSession(
  open: AudioOpenContext,
  book: EntryBook,
  stream: LazyStream | null,
  session: { hydrateTracks: boolean; isOutdated: boolean; nativeTrack: PlayerTrack },
): Promise<void> {
  const { bookUuid, format, surface, seekToHref, dispatch, pausesBefore } = open
  const { hydrateTracks, isOutdated, nativeTrack } = session
  if (format === 'readaloud') await prepareReader(open, book, stream)
  open.throwIfSuperseded()
  voduroDiag('publicationReady', { branch: 'readaloud-reuse', surface })
  dispatch(publicationReady())

  const known = hydrateTracks ? await rebuildQueue(open, book, stream) : open.previous.tracks
  if (!known.length)
    openLog.warn('hydrated queue empty; falling back to active native track', { bookUuid, format })
  const tracks = known.length ? known : [nativeTrack]
  // A session restored from the last run has no credentials yet
  await registerAndroidStreamAuth(tracks)
  if (isOutdated && known.length) await nativePlayer.appendTracks(tracks)
  const snapshot = await getPlaybackSnapshot()
  open.throwIfSuperseded()
  const track = snapshot.currentTrack ?? nativeTrack
  dispatch(playerSessionRecovered({ bookUuid, format, track, position: snapshot.position }))
  openLog.info('reusing active session', {
    bookUuid,
    format,
    trackCount: tracks.length,
    hydratedTracks: hydrateTracks,
  })
  dispatch(playerQueued({ tracks }))
  if (hydrateTracks)
    dispatch(audioTrackChanged({ track, position: snapshot.position, index: indexOfTrack(tracks, track) }))

  try {
    await nativePlayer.setSkipIntervals(skipIntervalsOf(await readEffectiveAudio(open.getState(), bookUuid)))
  } catch (error) {
    openLog.warn('reuse skip-interval re-assert failed', { error })
  }
  open.throwIfSuperseded()
  const seek = seekToHref ? findRequestedSeek(seekToHref, book, tracks) : null
  // A press on an episode or a bookmark moves the player at once, and the listener may have gone on from there
  const isThere =
    seek?.relativeUri === track.relativeUri &&
    Math.abs(seek.position - snapshot.position) < SAME_PLACE_SECONDS
  const hasMovedOn = (await nativePlayer.getSeekCount()) !== (await open.seeksBefore)
  if (seek && !isThere && !hasMovedOn) await nativePlayer.seekTo(seek.relativeUri, seek.position, true)
  if (!open.autoPlay && !seekToHref && surface === 'listen') await movePausedPlayer(open)
  if (!open.autoPlay) return
  openLog.info('auto-playing (reuse path)')
  if (seek) return playAt(null, pausesBefore)
  await beginPlaying(open, {
    automaticRewind: false,
    pausesBefore,
    beforehand: () => serversAnswered(bookUuid),
  })
}
