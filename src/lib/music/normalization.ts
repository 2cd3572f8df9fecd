import { clamp } from 'es-toolkit/math'
import { finiteOrNull } from '#app/lib/json/finite-or-null.ts'

/* The gain that makes all songs equally loud. */

/** What a server knows of a song. Gains are ReplayGain's; peaks are amplitudes, with full scale at 1. */
export type TrackLoudness = {
  trackGainDb: number | null
  albumGainDb: number | null
  trackPeak: number | null
  albumPeak: number | null
  loudnessLufs: number | null
}
export type NormalizeMode = 'off' | 'track' | 'album'
type Basis = 'off' | 'replayGain' | 'serverLoudness' | 'measured' | 'pending'

/** Also the loudness that ReplayGain refers to, so its gains apply as they are. */
const MUSIC_TARGET_LUFS = -18
const NORMALIZE_MAX_BOOST_DB = 9
const NORMALIZE_MAX_CUT_DB = -24
const PEAK_HEADROOM_DB = 1
const UNMEASURED_START_DB = -6
const FIRST_ESTIMATE_SECONDS = 1.5

export const dbToGain = (db: number): number => 10 ** (db / 20)
export const gainToDb = (gain: number): number => (gain > 0 ? 20 * Math.log10(gain) : -Infinity)

export function peakOrNull(value: unknown): number | null {
  const peak = finiteOrNull(value)
  return peak !== null && peak > 0 ? peak : null
}

const peakCeilingDb = (peak: number | null) =>
  peak && peak > 0 ? -gainToDb(peak) - PEAK_HEADROOM_DB : Infinity

export const clampNormalizationDb = (db: number): number =>
  Number.isFinite(db) ? clamp(db, NORMALIZE_MAX_CUT_DB, NORMALIZE_MAX_BOOST_DB) : 0

export function normalizationGain(
  { trackGainDb, albumGainDb, trackPeak, albumPeak, loudnessLufs }: TrackLoudness,
  mode: NormalizeMode,
  measuredLufs: number | null = null,
): { gainDb: number; basis: Basis } {
  const limited = (basis: Basis, db: number, peak = trackPeak) => ({
    gainDb: clampNormalizationDb(Math.min(db, peakCeilingDb(peak))),
    basis,
  })
  if (mode === 'off') return { gainDb: 0, basis: 'off' }
  if (mode === 'album' && albumGainDb !== null)
    return limited('replayGain', albumGainDb, albumPeak ?? trackPeak)
  if (loudnessLufs !== null) return limited('serverLoudness', MUSIC_TARGET_LUFS - loudnessLufs)
  if (trackGainDb !== null) return limited('replayGain', trackGainDb)
  if (measuredLufs !== null) return limited('measured', MUSIC_TARGET_LUFS - measuredLufs)
  return { gainDb: 0, basis: 'pending' }
}

const measurementConfidence = (seconds: number) => clamp((seconds - 3) / 17, 0, 1)

/**
 * The gain while a song is still being measured. A cut applies at once, a boost slowly, since a quiet intro says
 * little.
 */
export function runningNormalizationDb(measuredGainDb: number | null, seconds: number): number {
  if (measuredGainDb === null || !(seconds >= FIRST_ESTIMATE_SECONDS)) return UNMEASURED_START_DB
  const db = clampNormalizationDb(measuredGainDb)
  if (db <= UNMEASURED_START_DB) return db
  return UNMEASURED_START_DB + (db - UNMEASURED_START_DB) * measurementConfidence(seconds)
}

export function formatNormalizationDb(db: number): string {
  const rounded = Math.round(db * 10) / 10
  return rounded ? `${rounded > 0 ? '+' : ''}${rounded.toFixed(1)} dB` : '0 dB'
}
