/**
 * On systems that show downloaded books as files, a folder with links to them is written after changes of the library.
 * Writers only mark it as out of date, because the code that writes it is loaded later, or never.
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
