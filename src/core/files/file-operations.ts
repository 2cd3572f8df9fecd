import { createKeyedSingleFlight } from '#app/lib/async/single-flight.ts'
import { files } from '#app/platform/storage/files.ts'

export const parentOf = (url: string): string => url.replace(/\/$/, '').replace(/[^/]*$/, '')

const measureOnce = createKeyedSingleFlight<number>()
/**
 * Returns the size of a file, or of everything in a folder; 0 when there is nothing. Simultaneous calls share one pass
 * through the folder. After a change of files, use `fresh`.
 */
export function pathSizeBytes(path: string, fresh = false): Promise<number> {
  const measure = () => files.information(path).then(({ size }) => size)
  return fresh ? measure() : measureOnce(path, measure)
}
