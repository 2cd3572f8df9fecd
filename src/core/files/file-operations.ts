import { files } from '#app/platform/storage/files.ts'

export const parentOf = (url: string): string => url.replace(/\/$/, '').replace(/[^/]*$/, '')

const measuring = new Map<string, Promise<number>>()
/**
 * Returns the size of a file, or of everything in a folder; 0 when there is nothing. Simultaneous calls share one pass
 * through the folder. After a change of files, use `fresh`.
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
