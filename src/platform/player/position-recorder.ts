import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import { service, serviceNow } from '#app/platform/bridge/device.ts'
import { onNativeEvent } from '#app/platform/bridge/native-events.ts'
import { clipNow } from './clip-tracking.ts'
import { isBefore, recordedLocator, type Place } from './places.ts'
import { currentRate, here, isPlaying, lastStop, loadedTracks, pause, stoppedAt } from './sound.ts'

const host = service('player')
const everyMs = 5000
/** Heard for a minute without a word, a start is where the listener wants to be, wherever the book stood before. */
const notesToSettle = 12

let last = 0
let notesSinceLoad = 0
let wentBack = false
let placed = false

/** For newly loaded tracks. The place they are set to before they play is the book's own: nothing to note yet. */
export function beginNotes(alreadyPlaced: boolean): void {
  placed = alreadyPlaced
  notesSinceLoad = 0
  wentBack = false
}

const standing = (track: PlayerTrack) => ({
  relativeUri: track.relativeUri,
  seconds: here().seconds,
  rate: currentRate(),
  at: isPlaying() ? Date.now() : lastStop().at,
})

function note(): Parameters<typeof host.notePlace> | null {
  const tracks = loadedTracks()
  const track = tracks[here().index]
  if (!track) return null
  last = Date.now()
  const locator = recordedLocator(tracks, here(), clipNow())
  const rewound = wentBack
  wentBack = false
  return [
    standing(track),
    {
      bookUuid: track.bookUuid,
      locator: JSON.stringify(locator),
      timestamp: last,
      totalProgression: locator.locations?.totalProgression ?? null,
      ...(rewound && { rewound }),
    },
  ]
}
/** Waits for nobody: a note that fails is followed by the next. */
function send(noted: Parameters<typeof host.notePlace>) {
  host.notePlace(...noted).catch(({ code }: { code?: string }) => {
    // the app went on in another window, where the same book may play
    if (code === 'DEVICE_GONE') pause()
  })
}
function notePlace() {
  const noted = note()
  if (noted) send(noted)
}
/** Where the player goes on after a restart of the app. The book's own position came from elsewhere. */
export function noteStanding(): void {
  const track = loadedTracks()[here().index]
  if (track) send([standing(track), null])
}

/** Somebody chose this place: it counts also when the book stood further on. */
export function noteChosen(from: Place): void {
  if (!placed) {
    placed = true
    return noteStanding()
  }
  // who picked a place wants to hear it, not what comes before it
  stoppedAt(0)
  if (isBefore(here(), from)) wentBack = true
  notePlace()
}

onNativeEvent('positionChanged', () => {
  if (!isPlaying() || Date.now() - last < everyMs) return
  if (++notesSinceLoad === notesToSettle) wentBack = true
  notePlace()
})
onNativeEvent('trackChanged', () => isPlaying() && notePlace())
onNativeEvent('isPlayingChanged', (now) => {
  if (now.isPlaying) placed = true
  else notePlace()
})
// the last second before the page closes
globalThis.addEventListener?.('pagehide', () => {
  const noted = isPlaying() && note()
  if (noted) serviceNow('player').notePlace(...noted)
})
