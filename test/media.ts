import { crc32, deflateSync } from 'node:zlib'

type Colour = [red: number, green: number, blue: number]

function chunk(name: string, data: Uint8Array) {
  const named = Buffer.concat([Buffer.from(name), data])
  const whole = Buffer.alloc(named.length + 8)
  whole.writeUInt32BE(data.length)
  named.copy(whole, 4)
  whole.writeUInt32BE(crc32(named), named.length + 4)
  return whole
}

/** Returns a picture with a gradient from the first colour at the top to the second. */
export function png(width: number, height: number, from: Colour, to: Colour): Uint8Array {
  const header = Buffer.alloc(13)
  header.writeUInt32BE(width)
  header.writeUInt32BE(height, 4)
  header.set([8, 2], 8)
  const rows = Array.from({ length: height }, (_, row) => {
    const colour = from.map((value, i) => Math.round(value + ((to[i]! - value) * row) / height))
    return Buffer.concat([Buffer.alloc(1), Buffer.alloc(width * 3, Buffer.from(colour))])
  })
  return Buffer.concat([
    Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'),
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(Buffer.concat(rows))),
    chunk('IEND', new Uint8Array()),
  ])
}

const samplesPerSecond = 8000

/** Returns a WAV file with mono samples of one or two bytes each, 8000 per second. */
export function wavFile(samples: Uint8Array, sampleBytes: 1 | 2): Buffer {
  const header = Buffer.alloc(44)
  header.write('RIFF')
  header.writeUInt32LE(36 + samples.length, 4)
  header.write('WAVEfmt ', 8)
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20)
  header.writeUInt16LE(1, 22)
  header.writeUInt32LE(samplesPerSecond, 24)
  header.writeUInt32LE(samplesPerSecond * sampleBytes, 28)
  header.writeUInt16LE(sampleBytes, 32)
  header.writeUInt16LE(sampleBytes * 8, 34)
  header.write('data', 36)
  header.writeUInt32LE(samples.length, 40)
  return Buffer.concat([header, samples])
}

/**
 * Returns a WAV file with one tone after another, so that a test can recognise what is playing. The maximum amplitude
 * is 127.
 */
export function wav(tones: { seconds: number; hertz: number; amplitude?: number }[]): Uint8Array {
  const samples = tones.flatMap(({ seconds, hertz, amplitude = 60 }) =>
    Array.from({ length: Math.round(seconds * samplesPerSecond) }, (_, at) => {
      const fade = Math.min(1, at / 200, (seconds * samplesPerSecond - at) / 200)
      return 128 + Math.round(amplitude * fade * Math.sin((2 * Math.PI * hertz * at) / samplesPerSecond))
    }),
  )
  return wavFile(Uint8Array.from(samples), 1)
}

/**
 * Returns a silent MP3 file whose frames have these bitrates in kbit/s. Each has 1152 samples at 32,000 per second,
 * which is 0.036 seconds. The first frame contains their number; only `kept` of them are written.
 */
export function mp3(bitrates: number[], { kept = bitrates.length, before = '' } = {}): Uint8Array {
  const known = [0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320]
  const frames = bitrates.map((bitrate) => {
    const frame = Buffer.alloc(bitrate * 4.5)
    frame.writeUInt32BE(0xfffb08c0 + (known.indexOf(bitrate) << 12))
    return frame
  })
  const note = Buffer.from(frames[0]!)
  note.write('Xing', 21)
  note.writeUInt32BE(3, 25)
  note.writeUInt32BE(frames.length, 29)
  note.writeUInt32BE(Buffer.concat([note, ...frames]).length, 33)
  return Buffer.concat([Buffer.from(before, 'latin1'), note, ...frames.slice(0, kept)])
}

/**
 * Returns the tags of an MP3 file, for its start: `mp3([64], { before: id3({ TALB: 'Emma' }) })`. Texts that are given
 * as bytes count as Western European, whatever they are.
 */
export function id3(frames: Record<string, string | Uint8Array>): string {
  const sizeOf = (bytes: Uint8Array) => [21, 14, 7, 0].map((shift) => (bytes.length >> shift) & 127)
  const written = Object.entries(frames).map(([id, text]) => {
    const bytes = Buffer.concat([Buffer.of(typeof text === 'string' ? 3 : 0), Buffer.from(text)])
    return Buffer.concat([Buffer.from(id), Buffer.from([...sizeOf(bytes), 0, 0]), bytes])
  })
  const all = Buffer.concat(written)
  return Buffer.concat([Buffer.from('ID3\x04\0\0'), Buffer.from(sizeOf(all)), all]).toString('latin1')
}
