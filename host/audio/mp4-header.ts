import type { SoundFrames } from './sound-frames.ts'

const uint32Array = (values: number[]) => Buffer.from(new Uint32Array(values).buffer).swap32()
const uint32s = (...values: number[]) => uint32Array(values)
const uint64 = (value: number) => [Math.floor(value / 2 ** 32), value % 2 ** 32]
function box(type: string, ...parts: Buffer[]): Buffer {
  const body = Buffer.concat(parts)
  return Buffer.concat([uint32s(body.length + 8), Buffer.from(type, 'latin1'), body])
}
const unscaled = [0x10000, 0, 0, 0, 0x10000, 0, 0, 0, 0x40000000]

/**
 * Browsers take a second to read a million samples, and a long book has more frames. So several frames form one sample.
 */
const framesInPiece = 32
/** Groups frames into MP4 samples: their sizes, their durations, and how many each chunk has. */
function piecesOf({ lengths, runs, samples }: SoundFrames) {
  const sizes: number[] = []
  const durations: number[] = []
  const counts: number[] = []
  let frame = 0
  for (const [run, { frames }] of runs.entries()) {
    const end = frame + frames
    for (; frame < end; frame += framesInPiece) {
      const piece = lengths.slice(frame, Math.min(end, frame + framesInPiece))
      sizes.push(piece.reduce((sum, length) => sum + length))
    }
    frame = end
    const whole = Math.floor(frames / framesInPiece)
    const rest = frames % framesInPiece
    if (whole) durations.push(whole, framesInPiece * samples)
    if (rest) durations.push(1, rest * samples)
    const count = whole + (rest && 1)
    // Runs with the same number of samples are listed once
    if (count !== counts.at(-2)) counts.push(run + 1, count, 1)
  }
  return { sizes, durations, counts }
}

/**
 * Returns the header of an MP4 file whose audio is an unchanged MP3 or AAC file after it. The header says which byte
 * belongs to which time.
 */
export function mp4Header(sound: SoundFrames, seconds: number, size: number): Buffer {
  const { samplesPerSecond, channels, samples, lengths, runs, skipped, aac } = sound
  const pieces = piecesOf(sound)
  const length = lengths.length * samples
  const milliseconds = uint64(Math.round(seconds * 1000))
  const decoderConfig = aac === undefined ? [] : [5, 2, aac >> 8, aac & 255]
  const decoder = Buffer.concat([
    // An elementary stream of MPEG-4 audio, or of MPEG-1 audio, layer 3
    Buffer.from([
      3,
      21 + decoderConfig.length,
      0,
      1,
      0,
      4,
      13 + decoderConfig.length,
      aac === undefined ? 0x6b : 0x40,
    ]),
    Buffer.from([0x15, 0, 0, 0]),
    uint32s(320_000, 0),
    Buffer.from([...decoderConfig, 6, 1, 2]),
  ])
  const description = Buffer.concat([
    uint32s(0, 1, 0, 0, (channels << 16) | 16, 0, samplesPerSecond * 0x10000),
    box('esds', uint32s(0), decoder),
  ])
  const header = (sizes: Buffer, offset: number) =>
    Buffer.concat([
      box('ftyp', Buffer.from('isom'), uint32s(512), Buffer.from('isommp41')),
      box(
        'moov',
        box(
          'mvhd',
          uint32s(
            1 << 24,
            0,
            0,
            0,
            0,
            1000,
            ...milliseconds,
            0x10000,
            0x1000000,
            0,
            0,
            ...unscaled,
            0,
            0,
            0,
            0,
            0,
            0,
            2,
          ),
        ),
        box(
          'trak',
          box(
            'tkhd',
            uint32s((1 << 24) | 7, 0, 0, 0, 0, 1, 0, ...milliseconds, 0, 0, 0, 0x1000000, ...unscaled, 0, 0),
          ),
          box('edts', box('elst', uint32s(1 << 24, 1, ...milliseconds, ...uint64(skipped), 0x10000))),
          box(
            'mdia',
            box('mdhd', uint32s(1 << 24, 0, 0, 0, 0, samplesPerSecond, ...uint64(length), 0x55c40000)),
            box('hdlr', uint32s(0, 0), Buffer.from('soun'), uint32s(0, 0, 0), Buffer.alloc(1)),
            box(
              'minf',
              box('smhd', uint32s(0, 0)),
              box('dinf', box('dref', uint32s(0, 1), box('url ', uint32s(1)))),
              box(
                'stbl',
                box('stsd', uint32s(0, 1), box('mp4a', description)),
                box('stts', uint32s(0, pieces.durations.length / 2), uint32Array(pieces.durations)),
                box('stsc', uint32s(0, pieces.counts.length / 3), uint32Array(pieces.counts)),
                box('stsz', uint32s(0, 0, pieces.sizes.length), sizes),
                box(
                  'co64',
                  uint32s(0, runs.length),
                  uint32Array(runs.flatMap((run) => uint64(offset + run.offset))),
                ),
              ),
            ),
          ),
        ),
      ),
      uint32s(1),
      Buffer.from('mdat'),
      uint32s(...uint64(size + 16)),
    ])
  const sizes = uint32Array(pieces.sizes)
  return header(sizes, header(Buffer.alloc(0), 0).length + sizes.length)
}
