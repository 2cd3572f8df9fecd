import { isEqual } from 'es-toolkit/predicate'
import { chapterTitleAt, type PlayerTrack } from '#app/lib/publication/player-track.ts'
import { onNativeEvent } from '#app/platform/bridge/native-events.ts'
import { imageAddress } from '#app/platform/display/images.ts'
import { trackPlayer } from './track-player.ts'

/** The system's own controls and the media keys. Absent in tests without a page. */
const session = () => globalThis.navigator?.mediaSession

const ACTIONS = [
  'play',
  'pause',
  'stop',
  'seekbackward',
  'previoustrack',
  'seekforward',
  'nexttrack',
  'seekto',
] as const
type Handlers = Partial<Record<(typeof ACTIONS)[number], (details: MediaSessionActionDetails) => unknown>>
const owners: { player: Handlers; borrower: Handlers | null } = { player: {}, borrower: null }

function setHandlers(): void {
  const handlers = owners.borrower ?? owners.player
  for (const action of ACTIONS)
    try {
      session()?.setActionHandler(action, handlers[action] ?? null)
    } catch {
      // Browsers throw for actions that they don't support
    }
}

type Commands = {
  play: () => unknown
  pause: () => unknown
  seekBy: (seconds: number) => unknown
  skip: (seconds: number) => unknown
}
let intervals = { forward: 30, backward: 15 }
export const setIntervals = (seconds: typeof intervals): void => {
  intervals = seconds
}

/**
 * Connects the media keys. "Next" and "previous" also skip by seconds, so that one press doesn't lose an hour's place.
 */
export function offerControls({ play, pause, seekBy, skip }: Commands): void {
  const back = ({ seekOffset }: MediaSessionActionDetails) => seekBy(-(seekOffset ?? intervals.backward))
  const forward = ({ seekOffset }: MediaSessionActionDetails) => seekBy(seekOffset ?? intervals.forward)
  owners.player = {
    play,
    pause,
    stop: pause,
    seekbackward: back,
    previoustrack: back,
    seekforward: forward,
    nexttrack: forward,
    seekto: ({ seekTime }) => skip(seekTime ?? 0),
  }
  setHandlers()
}

/** Takes the media keys over from the player, which gets them back on `release`. */
export function borrowControls(handlers: Handlers) {
  const controls = session()
  owners.borrower = handlers
  shown = null
  setHandlers()
  controls?.setPositionState()
  return {
    describe(metadata: MediaMetadataInit): void {
      if (controls) controls.metadata = new MediaMetadata(metadata)
    },
    showPlaying(playing: boolean): void {
      if (controls) controls.playbackState = playing ? 'playing' : 'paused'
    },
    release(): void {
      owners.borrower = null
      setHandlers()
      showState()
    },
  }
}

type BookDetails = Pick<PlayerTrack, 'bookUuid' | 'bookTitle' | 'author' | 'coverUri'>
/** What has been edited since the book was loaded, which its tracks don't know. */
let edited: BookDetails | null = null
export function setBookDetails(details: BookDetails | null): void {
  if (isEqual(details, edited)) return
  edited = details
  shown = null
  showState()
}

type Shown = { track: PlayerTrack; chapter: string }
let shown: Shown | null = null
async function describe(controls: MediaSession, now: Shown) {
  const { bookTitle: title, author, coverUri } = edited?.bookUuid === now.track.bookUuid ? edited : now.track
  const data = { title, artist: author ?? '', album: now.chapter }
  controls.metadata = new MediaMetadata(data)
  const src = coverUri && (await imageAddress(coverUri).catch(() => null))
  if (src && shown === now) controls.metadata = new MediaMetadata({ ...data, artwork: [{ src }] })
}

/** Call this after each change. The system itself counts on the position in between. */
export function showState(): void {
  const controls = session()
  if (!controls || owners.borrower) return
  const { index, seconds } = trackPlayer.currentPlace()
  const track = trackPlayer.tracks[index]
  controls.playbackState = !track ? 'none' : trackPlayer.isPlaying ? 'playing' : 'paused'
  if (track) {
    const chapter = chapterTitleAt(trackPlayer.tracks, index, seconds)
    if (track !== shown?.track || chapter !== shown.chapter)
      void describe(controls, (shown = { track, chapter }))
  } else controls.metadata = shown = null
  if (track && track.duration > 0)
    controls.setPositionState({
      duration: track.duration,
      position: Math.min(seconds, track.duration),
      playbackRate: trackPlayer.rate,
    })
  else controls.setPositionState()
}

export function startMediaControls(): void {
  onNativeEvent('isPlayingChanged', showState)
  onNativeEvent('trackChanged', showState)
  onNativeEvent('seeked', showState)
  onNativeEvent('chapterChanged', showState)
}
