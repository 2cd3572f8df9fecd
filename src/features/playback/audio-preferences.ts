import { clamp, round } from 'es-toolkit/math'
import { defaultPreferences, type GlobalPreferences } from '#app/core/preferences/default-preferences.ts'

export type EffectiveAudio = GlobalPreferences['audio']
export type AudioLayer = Partial<EffectiveAudio> | null | undefined

export const MIN_SPEED = 0.5
export const MAX_SPEED = 4
export const SPEED_STEP = 0.1

const isUsablePlaybackSpeed = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value > 0

const sanitizePlaybackSpeed = (value: unknown, fallback: unknown = defaultPreferences.audio.speed): number =>
  [value, fallback].find(isUsablePlaybackSpeed) ?? 1

/** Field by field: the book's value, else the podcasts', else the global one, else the default. */
export function resolveEffectiveAudio(
  global: AudioLayer,
  book?: AudioLayer,
  podcast?: AudioLayer,
): EffectiveAudio {
  const first = <Field extends keyof EffectiveAudio>(field: Field) =>
    book?.[field] ?? podcast?.[field] ?? global?.[field] ?? defaultPreferences.audio[field]
  return {
    speed: sanitizePlaybackSpeed([book?.speed, podcast?.speed, global?.speed].find(isUsablePlaybackSpeed)),
    skipForwardSeconds: first('skipForwardSeconds'),
    skipBackwardSeconds: first('skipBackwardSeconds'),
    voiceBoost: first('voiceBoost'),
  }
}

export const podcastAudioLayer = (
  preferences: Pick<GlobalPreferences, 'podcasts'> | null | undefined,
  isPodcast: boolean,
): AudioLayer => (isPodcast ? preferences?.podcasts?.audio : undefined)

/** A book's own settings concern the player only while it has that book. */
export const audioWriteConcernsPlayer = (write: {
  scope: 'global' | 'book'
  playingBookUuid: string | null | undefined
  writtenBookUuid?: string | null
}): boolean =>
  write.scope === 'global' ||
  (Boolean(write.playingBookUuid) && write.playingBookUuid === write.writtenBookUuid)

export const clampSpeed = (speed: number): number => round(clamp(speed, MIN_SPEED, MAX_SPEED), 2)

/** The next speed on the grid of tenths. */
export function stepSpeed(speed: number, direction: number): number {
  const tolerance = 1e-9
  const steps =
    direction > 0
      ? Math.floor((speed + tolerance) / SPEED_STEP) + 1
      : Math.ceil((speed - tolerance) / SPEED_STEP) - 1
  return clampSpeed(steps * SPEED_STEP)
}

export const formatSpeed = (speed: number): string => `${round(speed, 2)}x`

const SKIP_INTERVAL_OPTIONS = [5, 10, 15, 30, 45, 60]

/** The neighbouring option in the direction of the proposed value. */
export function snapSkipSeconds(current: number, proposed: number): number {
  if (proposed > current) return SKIP_INTERVAL_OPTIONS.find((option) => option > current) ?? current
  if (proposed < current) return SKIP_INTERVAL_OPTIONS.findLast((option) => option < current) ?? current
  return current
}
