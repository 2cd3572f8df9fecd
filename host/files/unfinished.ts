import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, statSync } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { folders, isOurs } from '../folders.ts'
import { move, remove, removeNow } from './move-and-remove.ts'

const homes = new Set<string>()
/**
 * The folder for unfinished files that go to `path`. It is on the same disk, which needn't be that of the library's other
 * folders, as nothing can be moved to another one. Removes those of earlier runs.
 */
function unfinished(path: string) {
  let top = dirname(path)
  while (!existsSync(top)) top = dirname(top)
  const disk = statSync(top).dev
  while (isOurs(dirname(top)) && statSync(dirname(top)).dev === disk) top = dirname(top)
  const isUsual = disk === statSync(folders.own).dev
  const home = isUsual ? join(folders.own, 'unfinished') : join(top, '.unfinished')
  if (homes.has(home)) return home
  removeNow(home)
  mkdirSync(home, { recursive: true })
  homes.add(home)
  return home
}

const inTheWay = ['ENOTEMPTY', 'EEXIST', 'EISDIR', 'ENOTDIR']
/** Returns false when something is there that can't simply be replaced. An empty folder can. */
async function moved(from: string, to: string): Promise<boolean> {
  try {
    await move(from, to)
    return true
  } catch (error) {
    if (inTheWay.includes((error as NodeJS.ErrnoException).code!)) return false
    throw error
  }
}

/** Moves a file or a folder. An existing one at the new place is replaced, and restored if the move fails. */
export async function moveOver(from: string, to: string) {
  if (await moved(from, to)) return
  const old = join(unfinished(to), randomUUID())
  await move(to, old)
  try {
    await move(from, to)
  } catch (error) {
    await move(old, to)
    throw error
  }
  await remove(old)
}

/** Moves the content of a folder into another one. Files that both have are replaced. */
export async function mergeInto(from: string, to: string) {
  if (await moved(from, to)) return
  const both = await Promise.all([lstat(from), lstat(to)])
  if (!both.every((one) => one.isDirectory())) return moveOver(from, to)
  for (const name of await readdir(from)) await mergeInto(join(from, name), join(to, name))
}

/**
 * Lets `build` write a file or a folder elsewhere, and moves it to its place once it is complete. A failure leaves
 * nothing.
 */
export async function placeWhole<T>(
  path: string,
  build: (at: string) => Promise<T>,
  place: (from: string, to: string) => Promise<void> = moveOver,
): Promise<T> {
  const at = join(unfinished(path), randomUUID())
  try {
    const result = await build(at)
    await place(at, path)
    return result
  } finally {
    if (existsSync(at)) await remove(at)
  }
}
