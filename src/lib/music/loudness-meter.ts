import { mean } from 'es-toolkit/math'

/* Integrated loudness after ITU-R BS.1770. */

const ABSOLUTE_GATE_LUFS = -70
const RELATIVE_GATE_LU = -10
const STEPS_PER_SECOND = 10
const STEPS_PER_BLOCK = 4

type Biquad = { b0: number; b1: number; b2: number; a1: number; a2: number }

function poles(hertz: number, q: number, sampleRate: number) {
  const k = Math.tan((Math.PI * hertz) / sampleRate)
  const d = 1 + k / q + k * k
  return { kq: k / q, kk: k * k, d, a1: (2 * (k * k - 1)) / d, a2: (1 - k / q + k * k) / d }
}

/** At 48 kHz these are the coefficients that the standard tabulates. */
function kWeighting(sampleRate: number): { shelf: Biquad; highpass: Biquad } {
  const [vh, vb] = [1.5848647011308556, 1.2587209302325617]
  const { kq, kk, d, a1, a2 } = poles(1681.974450955533, 0.7071752369554196, sampleRate)
  const low = poles(38.13547087602444, 0.5003270373238773, sampleRate)
  return {
    shelf: { b0: (vh + vb * kq + kk) / d, b1: (2 * (kk - vh)) / d, b2: (vh - vb * kq + kk) / d, a1, a2 },
    highpass: { b0: 1, b1: -2, b2: 1, a1: low.a1, a2: low.a2 },
  }
}

function createFilter({ b0, b1, b2, a1, a2 }: Biquad): (sample: number) => number {
  const past = { x1: 0, x2: 0, y1: 0, y2: 0 }
  return (x) => {
    const y = b0 * x + b1 * past.x1 + b2 * past.x2 - a1 * past.y1 - a2 * past.y2
    past.x2 = past.x1
    past.x1 = x
    past.y2 = past.y1
    past.y1 = y
    return y
  }
}

const blockLoudness = (power: number) => -0.691 + 10 * Math.log10(power)

function gatedIntegratedLufs(blockPowers: readonly number[]): number | null {
  const audible = blockPowers.filter((power) => blockLoudness(power) > ABSOLUTE_GATE_LUFS)
  if (!audible.length) return null
  const threshold = blockLoudness(mean(audible)) + RELATIVE_GATE_LU
  return blockLoudness(mean(audible.filter((power) => blockLoudness(power) > threshold)))
}

/** Measures one song, from pieces of any length. */
export class LoudnessMeter {
  readonly #channels: ((sample: number) => number)[]
  readonly #stepFrames: number
  readonly #steps: number[] = []
  /** The power of blocks of 400 ms, which begin every 100 ms. */
  readonly #blockPowers: number[] = []
  #stepPower = 0
  #stepFill = 0

  constructor(sampleRate: number, channelCount: number) {
    const { shelf, highpass } = kWeighting(sampleRate)
    this.#stepFrames = Math.round(sampleRate / STEPS_PER_SECOND)
    this.#channels = Array.from({ length: Math.max(1, channelCount) }, () => {
      const [first, second] = [createFilter(shelf), createFilter(highpass)]
      return (sample) => second(first(sample))
    })
  }

  /** One array for each channel; full scale is 1. */
  addPlanar(planes: readonly ArrayLike<number>[]): void {
    const channels = this.#channels
    const frames = planes[0]?.length ?? 0
    for (let frame = 0; frame < frames; frame++) {
      for (let at = 0; at < channels.length; at++)
        this.#stepPower += channels[at]!(planes[at]?.[frame] ?? 0) ** 2
      if (++this.#stepFill === this.#stepFrames) this.#closeStep()
    }
  }

  #closeStep() {
    this.#steps.push(this.#stepPower / this.#stepFrames)
    this.#stepPower = this.#stepFill = 0
    if (this.#steps.length >= STEPS_PER_BLOCK)
      this.#blockPowers.push(mean(this.#steps.slice(-STEPS_PER_BLOCK)))
  }

  get measuredSeconds(): number {
    return this.#blockPowers.length ? this.#steps.length / STEPS_PER_SECOND : 0
  }

  /** Null while there has been only silence. */
  integratedLufs(): number | null {
    return gatedIntegratedLufs(this.#blockPowers)
  }
}
