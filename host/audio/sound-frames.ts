/** The frames of an audio file. They tell at which byte each moment of the sound begins. */
export type SoundFrames = {
  samplesPerSecond: number
  channels: number
  /** Samples in each frame. */
  samples: number
  /** The size of each frame in bytes. */
  lengths: number[]
  /** Groups of frames without other data between them. */
  runs: { offset: number; frames: number }[]
  /** Samples at the start that don't belong to the recording. */
  skipped: number
  /** The decoder's configuration for AAC. Absent for MP3. */
  aac?: number
}
/**
 * Files with a constant bitrate have no `frames`: their sound begins at `constantBitrate.start`, and browsers can seek in them.
 */
export type Sound = {
  seconds: number
  frames?: SoundFrames
  constantBitrate?: { start: number; bytesPerSecond: number }
}

export const CHUNK_BYTES = 1 << 20

/** The length of the tag that many files begin with. */
export const tagLength = (bytes: Buffer) =>
  bytes.toString('latin1', 0, 3) === 'ID3'
    ? 10 + bytes.subarray(6, 10).reduce((sum, byte) => sum * 128 + (byte & 127), 0)
    : 0
