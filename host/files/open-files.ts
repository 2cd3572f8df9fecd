import type { FileHandle } from 'node:fs/promises'
import { onPageGone } from '../page-gone.ts'

type OpenFile = { file: FileHandle; written: Promise<void> }
const files = new Map<number, OpenFile>()
let last = 0

export function keepOpen(file: FileHandle): number {
  files.set(++last, { file, written: Promise.resolve() })
  return last
}
export function opened(handle: number): OpenFile {
  const found = files.get(handle)
  if (!found) throw new Error('This file is closed')
  return found
}
export async function release(handle: number) {
  const found = files.get(handle)
  files.delete(handle)
  try {
    await found?.written
  } finally {
    await found?.file.close()
  }
}
onPageGone(() => Promise.allSettled([...files.keys()].map(release)))
