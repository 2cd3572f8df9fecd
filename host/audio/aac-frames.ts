import type { RangeReader } from './range-reader.ts'
import { CHUNK_BYTES, tagLength, type Sound } from './sound-frames.ts'

const sampleRates = [
  96_000, 88_200, 64_000, 48_000, 44_100, 32_000, 24_000, 22_050, 16_000, 12_000, 11_025, 8000, 7350,
]
const samplesPerFrame = 1024
/** A file that claims more frames than its size allows is left to the browser: its index would take gigabytes. */
const maxFrames = (size: number) => 100_000 + size / 64
/** The bits of a frame's first four bytes that are the same in all frames: format, sample rate and channels. */
const sharedBits = 0xfffe_fdc0

/** The frame at this place, or null. `like` is the kind of frame that is expected. */
function frameAt(bytes: Buffer, at: number, like?: number) {
  if (at + 7 > bytes.length) return null
  const begin = bytes.readUInt32BE(at)
  const kind = (begin & sharedBits) >>> 0
  const before = begin & 0x1_0000 ? 7 : 9
  const length = (bytes.readUIntBE(at + 3, 3) >> 5) & 0x1fff
  // 12 set bits, then a layer of 0
  const fits = like === undefined ? begin >>> 20 === 0xfff && !(begin & 0x6_0000) : kind === like
  return fits && length > before ? { kind, before, length } : null
}

/** An AAC file has no list of its frames, and browsers guess from its first ones how long it is. */
export async function readAac({ size, read }: RangeReader): Promise<Sound | null> {
  let at = tagLength(await read(0, 10))
  const start = await read(at, CHUNK_BYTES)
  let first: ReturnType<typeof frameAt> = null
  for (let here = 0; here < start.length && !first; here++) {
    const frame = frameAt(start, here)
    // Any two bytes can look like the start of a frame, so the next frame must be valid too
    if (frame && frameAt(start, here + frame.length, frame.kind)) first = frame
  }
  if (!first) return null

  const { kind } = first
  const [profile, rate, channels] = [(kind >> 14) & 3, (kind >> 10) & 15, (kind >> 6) & 7]
  const samplesPerSecond = sampleRates[rate]
  if (!samplesPerSecond) return null

  const lengths: number[] = []
  const runs: { offset: number; frames: number }[] = []
  while (at + 7 <= size) {
    const bytes = await read(at, CHUNK_BYTES)
    let here = 0
    while (here + 7 <= bytes.length) {
      const frame = frameAt(bytes, here, kind)
      if (frame && at + here + frame.length <= size) {
        runs.push({ offset: at + here + frame.before, frames: 1 })
        lengths.push(frame.length - frame.before)
      }
      here += frame?.length ?? 1
    }
    if (lengths.length > maxFrames(size)) return null
    // The file became shorter while it was read
    if (!here) break
    at += here
  }
  return {
    seconds: (lengths.length * samplesPerFrame) / samplesPerSecond,
    frames: {
      samplesPerSecond,
      channels: channels || 2,
      samples: samplesPerFrame,
      lengths,
      runs,
      skipped: 0,
      aac: ((profile + 1) << 11) | (rate << 7) | (channels << 3),
    },
  }
}
