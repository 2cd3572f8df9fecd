import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import { emitNativeEvent as tell, onNativeEvent } from '#app/platform/bridge/native-events.ts'
import { addressOf, findAddresses } from './addresses.ts'
import { setBuffering, tellBuffered } from './buffering.ts'
import { arrival, canMove, close, createDeck, knowsItsEnd, open, type Deck } from './deck.ts'
import { liftVoice, openMixer, restMixer } from './mixer.ts'
import type { Place } from './places.ts'
import { isCutOff, messageOf, nextTry, reasonOf, type TroubleReason } from './errors.ts'

/*
 * The loaded tracks as one stretch of sound. Two audio elements take turns: while one is heard, the other gets the next
 * track ready, so that no pause is heard between them.
 */

/** The first is heard. */
let decks: [Deck, Deck] | undefined
let tracks: PlayerTrack[] = []
/** Where it stands; while a track is open, its element knows the seconds better. */
let place: Place = { index: 0, seconds: 0 }
let playing = false
let rate = 1
let boosted = false
/** The current track could not be opened, or broke off for good. */
let broken = false
/** The last track was heard to its end. */
let over = false
let failures = 0
/** Seconds of good sound after which earlier failures no longer count. */
const recoveredAfter = 5
let failedAt = 0
/** Grows with every command: what was waiting for an earlier one lets go. */
let command = 0

export const loadedTracks = (): PlayerTrack[] => tracks
export const isPlaying = (): boolean => playing
export const isBroken = (): boolean => broken
export const currentRate = (): number => rate
export const debugInfo = () => {
  const { element } = decks?.[0] ?? {}
  return {
    place: here(),
    playing,
    broken,
    failures,
    rate,
    boosted,
    paused: element?.paused,
    readyState: element?.readyState,
    networkState: element?.networkState,
    duration: element?.duration,
    error: element?.error?.message,
  }
}

const isOpen = (deck: Deck | undefined): deck is Deck =>
  deck !== undefined && deck.uri === tracks[place.index]?.uri && deck.element.readyState > 0
export function here(): Place {
  const deck = decks?.[0]
  // one that has ended stands at the end of its declared length, heard or not
  if (isOpen(deck) && !deck.element.ended) place = { ...place, seconds: deck.element.currentTime }
  return place
}

/** Stands at `at` and opens nothing yet: most loads are followed by a seek to another track. */
export async function load(next: PlayerTrack[], at: Place): Promise<void> {
  clear()
  const empty = tracks
  await findAddresses(next)
  if (tracks !== empty) return
  tracks = next
  place = at
}
/** Tracks that were added; what plays plays on. */
export async function extend(next: PlayerTrack[]): Promise<void> {
  const before = tracks
  await findAddresses(next)
  if (tracks !== before) return
  const { index, seconds } = here()
  const same = next.findIndex(({ relativeUri }) => relativeUri === tracks[index]?.relativeUri)
  tracks = next
  place = { index: Math.max(0, same), seconds: same < 0 ? 0 : seconds }
  // the listener had heard all there was
  if (over && next[same + 1]) {
    place = { index: same + 1, seconds: 0 }
    over = false
  }
}
export function clear(): void {
  pause()
  for (const deck of decks ?? []) close(deck)
  tracks = []
  place = { index: 0, seconds: 0 }
  broken = over = false
}

function createHeardDeck(): Deck {
  const deck = createDeck()
  const { element } = deck
  const hear = (event: string, run: (deck: Deck) => void) =>
    element.addEventListener(event, () => {
      if (deck === decks?.[0] && deck.uri) run(deck)
    })
  hear('loadedmetadata', () => {
    if (place.seconds < 1 || canMove(deck)) return
    // else its start would be taken for the place of the book
    close(deck)
    if (playing) giveUp('fixed')
  })
  hear('timeupdate', passed)
  // of a file on the device, how far it was read ahead would only look like progress
  hear('progress', () => !deck.uri.startsWith('file:') && tellBuffered(element))
  hear('waiting', () => setBuffering(true))
  hear('playing', () => {
    broken = false
    setBuffering(false)
  })
  hear('pause', () => {
    // a call, another program, headphones pulled out
    if (playing && element.paused && !element.ended) stop(true)
  })
  hear('ended', ended)
  hear('error', () => void failed())
  return deck
}

function openOutput() {
  openMixer(
    decks!.map(({ element }) => element),
    boosted,
  )
}

/** Makes the first deck stand at `to`, with its track open or opening. */
function stand(to: Place) {
  command++
  place = to
  over = false
  const { uri } = tracks[to.index]!
  decks ??= [createHeardDeck(), createHeardDeck()]
  if (decks[0].uri !== uri && decks[1].uri === uri) {
    decks.reverse()
    const { element } = decks[1]
    // the last words of a track may end while the next one begins
    if (!(element.duration - element.currentTime < 0.1)) element.pause()
  }
  const [deck] = decks
  const { element } = deck
  if (deck.uri !== uri || element.error) {
    open(deck, uri, rate)
    broken = false
  }
  // at its very end a track would start over
  const last = element.readyState ? Math.max(0, element.duration - 0.05) : Infinity
  const seconds = Math.min(to.seconds, last)
  // a new element takes this as its start
  if (element.currentTime !== seconds) {
    if (!element.readyState || canMove(deck)) element.currentTime = seconds
    else reportPlaybackError('fixed', false)
  }
  // opened only when "play" is pressed, the output would swallow the first half second
  if (!playing && navigator.userActivation?.hasBeenActive) {
    openOutput()
    restMixer()
  }
}

export async function moveTo(to: Place): Promise<void> {
  const { index } = place
  stand(to)
  if (playing) start()
  if (to.index !== index) tell('trackChanged', { track: tracks[to.index]!, position: to.seconds })
  if (playing) await arrival(decks![0])
}

function start() {
  const mine = command
  const { element } = decks![0]
  openOutput()
  // interrupted starts are no trouble, and unplayable files speak through their own event
  element.play().catch((error: Error) => {
    if (error.name === 'NotAllowedError' && mine === command) giveUp('notAllowed')
  })
  return !element.paused
}
export function play(): void {
  if (playing || !tracks.length) return
  failures = 0
  stand(over ? { index: 0, seconds: 0 } : here())
  if (start()) setPlaying(true)
}
export function pause(): void {
  command++
  if (playing) stop(false)
}

let stopped = { at: 0, interrupted: false }
export const lastStop = () => stopped
export const stoppedAt = (at: number): void => void (stopped = { at, interrupted: false })
function stop(interrupted: boolean) {
  here()
  stopped = { at: Date.now(), interrupted }
  setPlaying(false)
  decks![0].element.pause()
  restMixer()
  setBuffering(false)
}
function setPlaying(now: boolean) {
  if (playing === now) return
  playing = now
  tell('isPlayingChanged', { isPlaying: now })
}

export function setRate(next: number): void {
  rate = next
  clearTimeout(handOver)
  for (const { element } of decks ?? []) element.defaultPlaybackRate = element.playbackRate = rate
}
export function setBoost(on: boolean): void {
  boosted = on
  liftVoice(on)
}

const aheadSeconds = 30
/** An element is heard that long after its start: the next track begins that long before the end of this one. */
const startTakesMs = 20
let handOver: ReturnType<typeof setTimeout> | undefined
/** Comes four times a second, also to a page that nobody looks at, whose timers the browser slows down. */
function passed(deck: Deck) {
  const { element } = deck
  if (element.seeking || element.ended || !isOpen(deck)) return
  const position = here().seconds
  if (Math.abs(position - failedAt) > recoveredAfter) failures = 0
  tell('positionChanged', { position })
  const next = tracks[place.index + 1]
  const left = (element.duration - position) / rate
  if (!playing || !next || left > aheadSeconds) return
  if (decks![1].uri !== next.uri) open(decks![1], next.uri, rate)
  else if (left < 0.6 && decks![1].element.readyState > 2 && knowsItsEnd(deck)) {
    clearTimeout(handOver)
    const mine = command
    handOver = setTimeout(() => mine === command && goOn(next), left * 1000 - startTakesMs)
  }
}
function goOn(track: PlayerTrack) {
  stand({ index: place.index + 1, seconds: 0 })
  start()
  tell('trackChanged', { track, position: 0 })
}

function ended(deck: Deck) {
  if (!playing) return
  const { index, seconds } = place
  if (isCutOff(deck.uri, deck.declared, seconds)) {
    deck.element.currentTime = seconds
    return giveUp('damaged')
  }
  const next = tracks[index + 1]
  if (next) return goOn(next)
  stop(false)
  over = true
  tell('playbackEnded', undefined)
}

function reportPlaybackError(reason: TroubleReason, retrying: boolean) {
  const { bookUuid, relativeUri } = tracks[place.index]!
  const position = here().seconds
  const message = messageOf(reason, retrying)
  tell('playbackFailed', { reason, message, retrying, bookUuid, relativeUri, position })
}
function giveUp(reason: TroubleReason) {
  broken = reason !== 'notAllowed'
  if (playing) stop(true)
  reportPlaybackError(reason, false)
}

const silenceMs = 10_000
let silence: ReturnType<typeof setTimeout> | undefined
/** A server can leave a listener in silence without ever refusing. */
export function startSilenceWatch(): void {
  onNativeEvent('bufferingChanged', ({ isBuffering }) => {
    clearTimeout(silence)
    if (isBuffering) silence = setTimeout(() => failures < 2 && reportPlaybackError('slow', true), silenceMs)
  })
}

const untilOnline = (signal: AbortSignal) =>
  new Promise((done) => window.addEventListener('online', done, { once: true, signal }))
/** Looks why the track went silent, and goes on from the same second as soon as that is possible. */
async function failed() {
  // servers hang up on a listener who pauses for long: the next "play" opens the track anew
  if (!playing) return
  const mine = command
  const [{ element, uri }] = decks!
  const error = element.error?.code
  const at = here()
  const answer = await fetch(addressOf(uri), { headers: { range: 'bytes=0-0' } }).catch(() => null)
  void answer?.body?.cancel()
  if (mine !== command) return
  const reason = reasonOf(answer?.status, error)
  const wait = nextTry(reason, failures)
  if (wait === null) return giveUp(reason)
  failedAt = at.seconds
  if (failures++ === 1) reportPlaybackError(reason, true)
  setBuffering(true)
  const waited = new AbortController()
  await Promise.race([new Promise((done) => setTimeout(done, wait)), untilOnline(waited.signal)])
  waited.abort()
  if (mine !== command) return
  stand(at)
  start()
}
