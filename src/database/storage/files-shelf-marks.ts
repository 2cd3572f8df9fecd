/**
 * Where the system shows downloaded books as files, that shelf is made anew after every change to the library. Whoever
 * writes only marks it: the shelf may start later, or never.
 */
let flush: (() => void) | undefined
let marked = false

export function markFilesShelfDirty(): void {
  if (flush) flush()
  else marked = true
}
export function registerFilesShelfFlush(rebuild: () => void): void {
  flush = rebuild
  if (!marked) return
  marked = false
  rebuild()
}
