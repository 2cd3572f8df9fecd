import { uniq } from 'es-toolkit/array'
import type { Dimension } from '#app/lib/publication/toc.ts'

/*
 * Decides when a live place becomes the settled place: when the user has clearly stayed with it. A jump doesn't settle
 * until reading goes on from there, so browsing doesn't overwrite the remembered place. Each `on…` function updates the
 * state for one event and returns the settles to perform.
 */

/** A larger step between two reports is a jump. */
const SETTLE_DISCONTINUITY = 0.02
export const isLeap = (from: number | null, to: number | null): boolean =>
  from !== null && to !== null && Math.abs(to - from) > SETTLE_DISCONTINUITY

type SettleState = { lastFraction: number | null; tentative: boolean; committed: boolean }
const INITIAL_SETTLE_STATE: SettleState = { lastFraction: null, tentative: true, committed: false }

/** An ebook that follows a separate audiobook: by sentence once they are aligned, before that by chapters. */
export type ImmersivePair = { audio: string; ebook: string; isAligned?: boolean }
export type PositionEventState = {
  settle: Map<string, SettleState>
  openText: string | null
  audio: string | null
  playing: boolean
  immersive: ImmersivePair | null
}
export type SettleRequest = {
  bookUuid: string
  reason: 'readOn' | 'pause' | 'chapter' | 'switch' | 'close' | 'background'
}

export const createPositionEventState = (): PositionEventState => ({
  settle: new Map(),
  openText: null,
  audio: null,
  playing: false,
  immersive: null,
})

const noteCommittedPlace = (fraction: number | null): SettleState => ({
  lastFraction: fraction,
  tentative: false,
  committed: true,
})

/** In text, every report that continues the reading settles the place; in audio only the first one. */
function noteProgress(
  state: SettleState,
  fraction: number | null,
  kind: Dimension,
): { next: SettleState; commit: boolean } {
  if (fraction === null) return { next: state, commit: false }
  if (state.lastFraction === null || isLeap(state.lastFraction, fraction))
    return { next: { ...INITIAL_SETTLE_STATE, lastFraction: fraction }, commit: false }
  return { next: noteCommittedPlace(fraction), commit: kind === 'text' || !state.committed }
}

/**
 * Whether the audio decides the ebook's place, which it does while it plays. A book that has both formats has only one
 * place, the audio's.
 */
const immersiveOwnsEbook = ({ immersive, playing }: PositionEventState, bookUuid: string) =>
  playing && immersive?.ebook === bookUuid && immersive.audio !== bookUuid

/** The two books of a pair follow each other by sentence, so neither's place is projected into the other. */
export function immersiveProjectionSkip(pair: ImmersivePair | null, bookUuid: string): string[] {
  if (pair?.audio === bookUuid) return [pair.ebook]
  return pair?.ebook === bookUuid ? [pair.audio] : []
}

const request = (
  state: PositionEventState,
  reason: SettleRequest['reason'],
  ...books: (string | null)[]
): SettleRequest[] =>
  uniq(books).flatMap((bookUuid) =>
    bookUuid && !immersiveOwnsEbook(state, bookUuid) ? { bookUuid, reason } : [],
  )

function onProgress(state: PositionEventState, bookUuid: string, fraction: number | null, kind: Dimension) {
  const { next, commit } = noteProgress(state.settle.get(bookUuid) ?? INITIAL_SETTLE_STATE, fraction, kind)
  state.settle.set(bookUuid, next)
  return commit ? request(state, 'readOn', bookUuid) : []
}

export function onJump(state: PositionEventState, bookUuid: string): SettleRequest[] {
  state.settle.delete(bookUuid)
  return []
}

export function onOpen(state: PositionEventState, bookUuid: string, kind: Dimension): SettleRequest[] {
  const left = [state.openText, state.audio].filter((other) => other !== bookUuid)
  onJump(state, bookUuid)
  if (kind === 'text') state.openText = bookUuid
  else if (state.openText === bookUuid) state.openText = null
  return request(state, 'switch', ...left)
}

export function onTextReport(
  state: PositionEventState,
  bookUuid: string,
  fraction: number | null,
): SettleRequest[] {
  state.openText ??= bookUuid
  return onProgress(state, bookUuid, fraction, 'text')
}

/** `fraction` is of the current track. */
export function onAudioTick(
  state: PositionEventState,
  bookUuid: string,
  fraction: number | null,
): SettleRequest[] {
  state.audio = bookUuid
  return state.playing ? onProgress(state, bookUuid, fraction, 'audio') : []
}

export function onPlayingChanged(state: PositionEventState, playing: boolean): SettleRequest[] {
  state.playing = playing
  return playing ? [] : request(state, 'pause', state.audio)
}

export function onChapterChanged(state: PositionEventState, bookUuid: string | null): SettleRequest[] {
  state.audio = bookUuid ?? state.audio
  return state.playing ? request(state, 'chapter', state.audio) : []
}

export function onVoduroEnded(
  state: PositionEventState,
  reason: 'closed' | 'backgrounded',
  bookUuid: string,
): SettleRequest[] {
  if (reason === 'closed' && state.openText === bookUuid) state.openText = null
  return request(state, reason === 'closed' ? 'close' : 'background', bookUuid)
}

export const onBackground = (state: PositionEventState): SettleRequest[] =>
  request(state, 'background', state.audio, state.openText)

export function onFollowCommitted(
  state: PositionEventState,
  bookUuid: string,
  fraction: number | null,
): void {
  state.settle.set(bookUuid, noteCommittedPlace(fraction))
}

export function onAligned(state: PositionEventState): SettleRequest[] {
  if (state.immersive) state.immersive.isAligned = true
  return []
}
export function onImmersive(state: PositionEventState, pair: ImmersivePair | null): SettleRequest[] {
  state.immersive = pair
  return []
}
