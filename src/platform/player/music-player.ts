import { isEqual } from 'es-toolkit/predicate'
import { createListeners } from '#app/lib/async/listeners.ts'
import {
  classifyRoute,
  DEFAULT_ROUTE_PROFILES,
  type MusicSourceSettings,
  type RouteKind,
} from '#app/lib/music/levels.ts'
import type { SourceTrack } from '#app/lib/music/records.ts'
import { onDeviceEvent, service } from '#app/platform/bridge/device.ts'
import { onWake } from '#app/platform/wake.ts'
import { createMusicOutput, type Normalization } from './music-output.ts'

/* A second player, for music under the book. It shares nothing with the book's player, and only listens to it. */

export type MusicPlayerState = {
  status: 'stopped' | 'loading' | 'playing' | 'paused'
  queue: readonly SourceTrack[]
  index: number
  route: { kind: RouteKind; name?: string; uid?: string; askIfCar: boolean }
  normalization?: Normalization
  pausedForAirPlay?: boolean
  /** Why the music has stopped by itself. */
  failure?: string
}

/** A song that can't be played is skipped. Several in a row mean that the server is gone. */
const MAX_FAILURES = 3
const RESTART_AFTER_SECONDS = 3

const host = service('player')
const listeners = createListeners()
export const onMusicState = listeners.add
let settings: MusicSourceSettings = {
  profiles: DEFAULT_ROUTE_PROFILES,
  normalize: 'track',
  duckMode: 'book',
  carUids: [],
  notCarUids: [],
}
/** Browsers don't tell which output is connected, so the route is always that of an unknown one. */
const STOPPED: MusicPlayerState = {
  status: 'stopped',
  queue: [],
  index: 0,
  route: classifyRoute(null, settings),
}
let state = STOPPED
let deck: ReturnType<typeof createDeck> | undefined
const session = { addresses: Array<string>(), failures: 0, request: 0 }

function report(changes: Partial<MusicPlayerState>) {
  state = { ...state, ...changes }
  listeners.call()
}
const wantsSound = () => state.status === 'playing' || state.status === 'loading'

function createDeck() {
  const element = new Audio()
  const output = createMusicOutput(
    element,
    () => ({
      ...settings.profiles[state.route.kind],
      normalize: settings.normalize,
      duckMode: settings.duckMode,
    }),
    (normalization) => isEqual(normalization, state.normalization) || report({ normalization }),
  )
  element.addEventListener('playing', () => wantsSound() && report({ status: 'playing' }))
  element.addEventListener('waiting', () => wantsSound() && report({ status: 'loading' }))
  element.addEventListener('pause', () => {
    // The system paused it, as for headphones that were pulled out
    if (wantsSound() && element.paused && !element.ended && !element.error) musicSourcePause()
  })
  element.addEventListener('ended', () => {
    session.failures = 0
    if (hasNext()) return openSong(state.index + 1, true)
    openSong(0, false)
    report({ status: 'stopped' })
  })
  element.addEventListener('error', songFailed)
  // The book doesn't go on by itself after the computer's sleep, either
  onWake((since) => since < Date.now() && wantsSound() && musicSourcePause())
  // This window has no controls any more
  onDeviceEvent('deviceGone', musicSourcePause)
  return { element, output }
}

const hasNext = () => state.index + 1 < state.queue.length

function songFailed() {
  if (!wantsSound()) return
  if (++session.failures < MAX_FAILURES && hasNext()) return openSong(state.index + 1, true)
  musicSourcePause()
  report({ failure: `Could not play "${state.queue[state.index]?.title}".` })
}

function openSong(index: number, play: boolean) {
  const [song, address] = [state.queue[index], session.addresses[index]]
  if (!song || !address) return
  deck ??= createDeck()
  deck.element.src = address
  report({ index, failure: undefined })
  deck.output.beginSong(song.loudness)
  if (play) start()
  else musicSourcePause()
}

function start() {
  report({ status: 'loading', failure: undefined })
  deck?.output.wake()
  // An interrupted start is no error, and a file that can't be played sends an event of its own
  deck?.element.play().catch((error: Error) => error.name === 'NotAllowedError' && musicSourcePause())
}

export const getMusicState = (): MusicPlayerState => state

export async function musicSourceSetQueue(queue: readonly SourceTrack[], index: number): Promise<void> {
  const request = ++session.request
  // Streamed by the device, because Web Audio plays nothing from another origin
  const addresses = await host.streamPaths(queue.map(({ streamUrl }) => streamUrl))
  if (request !== session.request) return
  Object.assign(session, { addresses, failures: 0 })
  state = { ...state, queue }
  openSong(index, true)
}

export function musicSourcePlay(): void {
  if (!deck || !state.queue.length || wantsSound()) return
  session.failures = 0
  if (deck.element.error) openSong(state.index, true)
  else start()
}

export function musicSourcePause(): void {
  if (!state.queue.length) return
  report({ status: 'paused' })
  deck?.element.pause()
  deck?.output.rest()
}

export function musicSourceStop(): void {
  session.request++
  musicSourcePause()
  deck?.element.removeAttribute('src')
  deck?.element.load()
  state = STOPPED
  report({})
}

export function musicSourceSkipTo(index: number): void {
  session.failures = 0
  openSong(index, true)
}
export const musicSourceNext = (): void => openSong(state.index + 1, wantsSound())

/** Well into a song, it goes to that song's start. */
export function musicSourcePrevious(): void {
  const isUnderWay = (deck?.element.currentTime ?? 0) > RESTART_AFTER_SECONDS
  openSong(isUnderWay ? state.index : Math.max(0, state.index - 1), wantsSound())
}

export function musicSourceSetSettings(next: MusicSourceSettings): void {
  settings = next
  if (state.queue.length) deck?.output.applyLevel()
}
