import { dirname } from 'node:path'
import { getAudiobookTranscriptUrl } from '#app/core/files/storage-layout.ts'
import { trackKeyOf } from '#app/features/transcripts/chunks.ts'
import { files } from '#app/platform/storage/files.ts'
import type { StreamOpening } from '#app/services/providers.ts'

/**
 * Stores a transcript as if a book's stream had been recognised. Returns a function that reads the keys of its tracks.
 */
export async function addStreamTranscript(bookUuid: string, stream: StreamOpening) {
  if (stream.status !== 'ready') throw new Error(stream.status)
  const { manifest, trackUri = (href) => href } = stream
  const path = getAudiobookTranscriptUrl(bookUuid)
  const lines = manifest.readingOrder!.map(({ href }) => ({
    track: trackKeyOf(trackUri(href)),
    minute: 0,
    words: [],
  }))
  await files.makeDirectoryAsync(dirname(path), { intermediates: true })
  await files.writeText(path, lines.map((line) => JSON.stringify(line)).join('\n'))
  return async () =>
    [...(await files.readText(path)).matchAll(/"track":"([^"]*)"/g)].map(([, track]) => track)
}
