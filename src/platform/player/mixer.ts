import { gainToDb } from '#app/lib/music/normalization.ts'

type Mixer = {
  context: AudioContext
  plain: AudioNode
  lifted: AudioNode
  meter: AnalyserNode
  sources: AudioNode[]
}
let mixer: Mixer | undefined
const METER_FRAMES = 2048

/** The "voice boost": less rumble, clearer consonants, and quiet words nearly as loud as others. */
function voiceLift(context: AudioContext) {
  const low = new BiquadFilterNode(context, { type: 'highpass', frequency: 90 })
  const clear = new BiquadFilterNode(context, { type: 'peaking', frequency: 2800, Q: 0.8, gain: 4 })
  const even = new DynamicsCompressorNode(context, {
    threshold: -28,
    knee: 12,
    ratio: 3.5,
    attack: 0.005,
    release: 0.2,
  })
  const loud = new GainNode(context, { gain: 1.25 })
  low.connect(clear).connect(even).connect(loud).connect(context.destination)
  return low
}

let suspendTimer: ReturnType<typeof setTimeout> | undefined
const suspendAfterMs = 20_000

/**
 * Connects both audio elements with one output: a new output for each would lose a tenth of a second with every change
 * of track. Browsers allow it as soon as they allow sound, so call this when playback starts.
 */
export function openMixer(players: HTMLAudioElement[], lifted: boolean): void {
  clearTimeout(suspendTimer)
  // The audio elements work without it, too
  if (!('AudioContext' in globalThis)) return
  if (!mixer) {
    const context = new AudioContext()
    const sources = players.map((player) => context.createMediaElementSource(player))
    const meter = new AnalyserNode(context, { fftSize: METER_FRAMES })
    mixer = { context, sources, meter, plain: context.destination, lifted: voiceLift(context) }
    liftVoice(lifted)
  }
  if (mixer.context.state !== 'running') void mixer.context.resume()
}
/** Suspends the output, which would keep the computer awake. */
export function suspendMixerSoon(): void {
  clearTimeout(suspendTimer)
  suspendTimer = setTimeout(() => void mixer?.context.suspend(), suspendAfterMs)
}

export function liftVoice(on: boolean): void {
  for (const source of mixer?.sources ?? []) {
    source.disconnect()
    source.connect(on ? mixer!.lifted : mixer!.plain)
    source.connect(mixer!.meter)
  }
}

/** How loud the book was in the last twentieth of a second. */
export function bookLevelDbfs(): number {
  const samples = new Float32Array(METER_FRAMES)
  mixer?.meter.getFloatTimeDomainData(samples)
  return gainToDb(Math.sqrt(samples.reduce((sum, sample) => sum + sample * sample, 0) / METER_FRAMES))
}
