/**
 * On systems that show downloaded books as files, the folder of links is made anew after every change to the library.
 * Writers only mark it as outdated, because the code that makes it loads later, or never.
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
