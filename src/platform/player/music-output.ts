import {
  type DuckMode,
  duckTargetDb,
  LEVEL_GLIDE_SECONDS,
  musicOutputGain,
  type RouteProfile,
  stepDuckDb,
} from '#app/lib/music/levels.ts'
import { LoudnessMeter } from '#app/lib/music/loudness-meter.ts'
import {
  dbToGain,
  normalizationGain,
  type NormalizeMode,
  runningNormalizationDb,
  type TrackLoudness,
} from '#app/lib/music/normalization.ts'
import { isSpeaking } from '#app/platform/speech/speak.ts'
import { bookLevelDbfs } from './mixer.ts'
import { trackPlayer } from './track-player.ts'

export type Normalization = { gainDb: number; measured: boolean }
export type Levels = RouteProfile & { normalize: NormalizeMode; duckMode: DuckMode }

const BUFFER_FRAMES = 2048
const CHANNELS = 2
const MEASURE_EVERY_SECONDS = 0.5
/** Just long enough to avoid clicks when the music gets quieter. */
const DUCK_STEP_SECONDS = 0.015

/**
 * Connects the music's audio element with the speakers. On the way, the music is measured, normalised and lowered under
 * the book.
 */
export function createMusicOutput(
  element: HTMLAudioElement,
  readLevels: () => Levels,
  onNormalization: (normalization: Normalization | undefined) => void,
) {
  const context = new AudioContext()
  const source = context.createMediaElementSource(element)
  const level = new GainNode(context, { gain: 0 })
  const duck = new GainNode(context)
  source.connect(level).connect(duck).connect(context.destination)

  let song: { loudness: TrackLoudness; meter: LoudnessMeter; appliedAt: number } | undefined
  let duckDb = 0

  function normalizationOf({ loudness, meter }: NonNullable<typeof song>): Normalization | undefined {
    const { gainDb, basis } = normalizationGain(loudness, readLevels().normalize, meter.integratedLufs())
    if (basis === 'off') return undefined
    if (basis !== 'measured' && basis !== 'pending') return { gainDb, measured: false }
    return {
      gainDb: runningNormalizationDb(basis === 'measured' ? gainDb : null, meter.measuredSeconds),
      measured: true,
    }
  }

  /** A glide is as good as over after three time constants. */
  function applyLevel(glideSeconds = LEVEL_GLIDE_SECONDS) {
    if (!song) return
    const normalization = normalizationOf(song)
    const gain = musicOutputGain({
      volume: readLevels().volume,
      normalizationDb: normalization?.gainDb ?? 0,
      duckDb: 0,
    })
    level.gain.setTargetAtTime(gain, context.currentTime, glideSeconds / 3)
    song.appliedAt = song.meter.measuredSeconds
    onNormalization(normalization)
  }

  function stepDuck(seconds: number) {
    const { duckDb: depth, duckMode: mode } = readLevels()
    const isReadAloud = isSpeaking()
    const target = duckTargetDb({
      bookPlaying: trackPlayer.isPlaying || isReadAloud,
      duckDb: depth,
      mode,
      // A voice that reads a text isn't measured
      bookLevelDbfs: isReadAloud ? 0 : bookLevelDbfs(),
    })
    duckDb = stepDuckDb(duckDb, target, seconds)
    duck.gain.setTargetAtTime(dbToGain(duckDb), context.currentTime, DUCK_STEP_SECONDS)
  }

  // This node is beside the path to the speakers, so a busy page costs a few samples of the measurement and never a gap
  // in the music. A worklet would need a script of its own, which the content security policy doesn't allow.
  const tap = context.createScriptProcessor(BUFFER_FRAMES, CHANNELS, 1)
  tap.addEventListener('audioprocess', ({ inputBuffer }) => {
    stepDuck(inputBuffer.duration)
    if (!song || element.paused || element.readyState < element.HAVE_FUTURE_DATA) return
    song.meter.addPlanar([inputBuffer.getChannelData(0), inputBuffer.getChannelData(1)])
    if (song.meter.measuredSeconds - song.appliedAt >= MEASURE_EVERY_SECONDS) applyLevel()
  })
  source.connect(tap).connect(context.destination)

  return {
    applyLevel,
    beginSong(loudness: TrackLoudness): void {
      song = { loudness, meter: new LoudnessMeter(context.sampleRate, CHANNELS), appliedAt: 0 }
      applyLevel(0)
    },
    /** Music that starts under a book starts ducked. */
    wake(): void {
      if (context.state !== 'running') stepDuck(Infinity)
      void context.resume()
    },
    /** An open output would keep the computer awake. */
    rest(): void {
      void context.suspend()
    },
  }
}
