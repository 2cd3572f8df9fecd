import { lecternFiles, files } from '#app/platform/storage/files.ts'
import { randomUUID } from '#app/platform/random.ts'

type FromTo = { from: string; to: string }

/** Copies one file and tells how far it is, from 0 to 1. */
export async function copyWithProgressAsync({
  from,
  to,
  onProgress,
}: FromTo & { onProgress: (fraction: number) => void }): Promise<void> {
  const copy = `copy-${randomUUID()}`
  const listening = lecternFiles.addListener('copyProgress', ({ id, written, total }) => {
    if (id === copy && total > 0) onProgress(Math.min(1, written / total))
  })
  try {
    await lecternFiles.copyItemWithProgress(from, to, copy)
    onProgress(1)
  } finally {
    listening.remove()
  }
}

const measuring = new Map<string, Promise<number>>()
/**
 * The bytes of a file, or of everything in a folder; 0 when there is nothing. Callers that ask at the same time share
 * one walk through the folder. After a change of files, ask for a `fresh` one.
 */
export function pathSizeBytes(path: string, fresh = false): Promise<number> {
  const measure = () => files.information(path).then(({ size }) => size)
  if (fresh) return measure()
  const underWay = measuring.get(path)
  if (underWay) return underWay
  const measured = measure().finally(() => measuring.delete(path))
  measuring.set(path, measured)
  return measured
}
