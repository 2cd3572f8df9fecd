import { files } from '#app/platform/storage/files.ts'

export const parentOf = (url: string): string => url.replace(/\/$/, '').replace(/[^/]*$/, '')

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
