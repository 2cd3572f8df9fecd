import { isFinalUnpackError } from '#app/lib/files/archive-limits.ts'
import type { AudiobookManifest } from '#app/lib/publication/manifests.ts'
import { onDeviceEvent } from '#app/platform/bridge/device.ts'
import { randomUUID } from '#app/platform/random.ts'
import { archives } from '#app/platform/storage/archives.ts'
import { files } from '#app/platform/storage/files.ts'

export const { createArchive } = archives

async function extractOnDevice(archive: string, folder: string, onProgress?: (fraction: number) => void) {
  if (!onProgress) return archives.extractArchive(archive, folder)
  const id = `extract-${randomUUID()}`
  const stop = onDeviceEvent('extractProgress', (progress) => {
    if (progress.id === id && progress.total > 0) onProgress(Math.min(1, progress.written / progress.total))
  })
  try {
    await archives.extractArchive(archive, folder, id)
  } finally {
    stop()
  }
}

/**
 * Unpacks an archive. Returns what unpacked it: the device or, for damaged archives, the app's own reader, which skips
 * unreadable parts.
 */
export async function extractArchive(
  archive: string,
  folder: string,
  onProgress?: (fraction: number) => void,
): Promise<'native' | 'script'> {
  try {
    await extractOnDevice(archive, folder, onProgress)
    return 'native'
  } catch (error) {
    if (isFinalUnpackError(error)) throw error
    console.warn('[extractArchive] the device could not unpack it; the app tries by itself', error)
  }
  await files.deleteAsync(folder, { idempotent: true })
  const { extractZipToDirectory } = await import('./zip-reader.ts')
  try {
    await extractZipToDirectory(archive, folder, onProgress)
    return 'script'
  } catch (error) {
    // A part of a book would open as if it were all of it
    await files.deleteAsync(folder, { idempotent: true })
    throw error
  }
}

/**
 * Reads the list of tracks of an unpacked audiobook. Storyteller's archives have their own name for it, and those of
 * catalogs the name from the Readium standard.
 */
export async function readAudiobookManifest(folder: string): Promise<AudiobookManifest> {
  const own = `${folder}manifest.audiobook-manifest`
  return JSON.parse(await files.readText((await files.exists(own)) ? own : `${folder}manifest.json`))
}
