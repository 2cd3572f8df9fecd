import { open } from 'node:fs/promises'

/** Waits until the file is on the disk itself: until then, a power cut can leave it empty. That a disk can't tell is no error. */
export async function flushFile(path: string): Promise<void> {
  try {
    // Windows flushes only what may be written to
    await using file = await open(path, 'r+')
    await file.sync()
  } catch {}
}
