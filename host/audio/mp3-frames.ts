import type { RangeReader } from './range-reader.ts'
import { CHUNK_BYTES, tagLength, type Sound, type SoundFrames } from './sound-frames.ts'

/** One frame of sound, as its first four bytes describe it. */
type Frame = { length: number; bitrate: number; samplesPerSecond: number; samples: number; channels: number }

const bitrates = [0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320]
const bitratesOfVersion2 = [0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160]
const sampleRates = [44_100, 48_000, 32_000]

function frameAt(bytes: Buffer, at: number): Frame | null {
  if (at + 4 > bytes.length || bytes[at] !== 0xff) return null
  const [second, third, fourth] = [bytes[at + 1]!, bytes[at + 2]!, bytes[at + 3]!]
  const version = (second >> 3) & 3
  // 11 set bits, no reserved version, layer 3
  if (second < 0xe0 || version === 1 || ((second >> 1) & 3) !== 1) return null
  const isFirst = version === 3
  const bitrate = (isFirst ? bitrates : bitratesOfVersion2)[third >> 4]
  const rate = sampleRates[(third >> 2) & 3]
  if (!bitrate || !rate) return null
  const samplesPerSecond = rate >> (isFirst ? 0 : version === 2 ? 1 : 2)
  const samples = isFirst ? 1152 : 576
  return {
    length: Math.floor((samples * 125 * bitrate) / samplesPerSecond) + ((third >> 1) & 1),
    bitrate,
    samplesPerSecond,
    samples,
    channels: fourth >> 6 === 3 ? 1 : 2,
  }
}

const isSameKind = (a: Frame, b: Frame) =>
  a.samplesPerSecond === b.samplesPerSecond && a.samples === b.samples
/** The start of the next frame. Any two bytes can look like one, so the frame after it must fit too. */
function nextFrame(bytes: Buffer, from: number, like?: Frame): number {
  for (let at = bytes.indexOf(0xff, from); at >= 0; at = bytes.indexOf(0xff, at + 1)) {
    const frame = frameAt(bytes, at)
    const second = frame && frameAt(bytes, at + frame.length)
    if (second && isSameKind(frame, like ?? second) && isSameKind(frame, second)) return at
  }
  return -1
}

/** What encoders write into a first frame without sound, the Xing header. */
function readXingHeader(bytes: Buffer, { length }: Frame) {
  const text = bytes.toString('latin1', 0, length)
  const at = Math.max(text.indexOf('Xing'), text.indexOf('Info'))
  if (at < 0) return text.includes('VBRI') ? { frames: 0, size: 0, before: 0, after: 0 } : null
  const flags = bytes.readUInt32BE(at + 4)
  const has = (flag: number) => (flags & flag ? 1 : 0)
  const frames = has(1) && bytes.readUInt32BE(at + 8)
  const size = has(2) && bytes.readUInt32BE(at + 8 + 4 * has(1))
  const encoder = at + 8 + 4 * has(1) + 4 * has(2) + 100 * has(4) + 4 * has(8)
  const silence = encoder + 24 <= length && bytes[encoder] ? bytes.readUIntBE(encoder + 21, 3) : 0
  return { frames, size, before: silence >> 12, after: silence & 0xfff }
}

const probes = 16
/** Three days of sound. A smaller file that has or claims more is broken, or made to fill the memory. */
const maxFrames = 10_000_000
const minBytesPerFrame = 32

/** Whether the bitrate is constant. Only then do browsers seek exactly; in other files they can be wrong by minutes. */
async function hasConstantBitrate({ size, read }: RangeReader, start: number, first: Frame, statedSize = 0) {
  // The file was cut off, or consists of several files: the first header isn't valid for all of it
  if (statedSize && Math.abs(statedSize - (size - start)) > size / 100) return false
  // In parallel, as the file may be on a server
  const found = await Promise.all(
    Array.from({ length: probes - 1 }, async (_, probe) => {
      const bytes = await read(start + Math.floor(((size - start) * (probe + 1)) / probes), 8192)
      const at = nextFrame(bytes, 0, first)
      return at < 0 || frameAt(bytes, at)!.bitrate === first.bitrate
    }),
  )
  return found.every(Boolean)
}

async function readStart({ read }: RangeReader) {
  const tag = tagLength(await read(0, 10))
  const bytes = await read(tag, CHUNK_BYTES)
  const begin = nextFrame(bytes, 0)
  if (begin < 0) return null
  const first = frameAt(bytes, begin)!
  const xing = readXingHeader(bytes.subarray(begin), first)
  const start = tag + begin + (xing ? first.length : 0)
  return { tag, bytes, begin, first, xing, start, sound: frameAt(bytes, start - tag) ?? first }
}
function constantBitrateSound(size: number, start: number, { bitrate }: Frame): Sound {
  const bytesPerSecond = bitrate * 125
  return { seconds: (size - start) / bytesPerSecond, constantBitrate: { start, bytesPerSecond } }
}

/** Reads only small parts of the file, so that it can be on a server. Null when the bitrate isn't constant. */
export async function readConstantBitrateMp3(reader: RangeReader): Promise<Sound | null> {
  const found = await readStart(reader)
  return found && (await hasConstantBitrate(reader, found.start, found.sound))
    ? constantBitrateSound(reader.size, found.start, found.sound)
    : null
}

/** The length of the sound, and the place of each frame if the bitrate isn't constant. */
export async function readMp3(reader: RangeReader): Promise<Sound | null> {
  const { size, read: readAt } = reader
  const found = await readStart(reader)
  if (!found) return null
  const { tag, begin, first, xing, start, sound } = found
  if (await hasConstantBitrate(reader, start, sound, xing?.size))
    return constantBitrateSound(size, start, sound)
  let { bytes } = found

  // The length of a frame depends only on its third byte. Prepared in a table, because a book has a million frames
  const [, second = 0, , fourth = 0] = bytes.subarray(begin)
  const lengthBy = Array.from({ length: 256 }, (_, third) => {
    const frame = frameAt(Buffer.from([0xff, second, third, fourth]), 0)
    return frame && isSameKind(frame, first) ? frame.length : 0
  })
  const lengths: number[] = []
  const runs: SoundFrames['runs'] = []
  let at = start
  let read = tag
  let run: SoundFrames['runs'][number] | undefined
  while (at + 4 <= size && lengths.length < Math.max(maxFrames, size / minBytesPerFrame)) {
    if (at + 4 > read + bytes.length) {
      bytes = await readAt(at, CHUNK_BYTES)
      read = at
    }
    const here = at - read
    // The second byte's last bit says whether a checksum follows
    const isFrame = bytes[here] === 0xff && (bytes[here + 1]! | 1) === (second | 1)
    const length = isFrame ? lengthBy[bytes[here + 2]!]! : 0
    if (length) {
      if (at + length > size) break
      if (!run) runs.push((run = { offset: at, frames: 0 }))
      run.frames++
      lengths.push(length)
      at += length
      continue
    }
    run = undefined
    bytes = await readAt(at, CHUNK_BYTES)
    read = at
    const next = nextFrame(bytes, 1, first)
    if (next < 0 && at + bytes.length === size) break
    // Two complete frames are needed to recognise them
    at += next < 0 ? bytes.length - 4096 : next
  }
  // The end of a cut-off file is missing, which the player notices
  const missing = Math.min(xing?.frames ?? 0, maxFrames) - lengths.length
  if (missing > lengths.length / 100) {
    runs.at(-1)!.frames += missing
    for (let frame = 0; frame < missing; frame++) lengths.push(first.length)
  }
  const { samplesPerSecond, channels, samples } = first
  // The delays of encoder and decoder add up
  const before = xing?.before ? xing.before + 529 : 0
  const after = Math.max(0, (xing?.after ?? 0) - 529)
  const heard = Math.max(0, lengths.length * samples - before - after)
  return {
    seconds: heard / samplesPerSecond,
    frames: { samplesPerSecond, channels, samples, lengths, runs, skipped: before },
  }
}
