import { lstatSync, renameSync, rmdirSync, rmSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'

/*
 * All files and folders are moved and removed here, as the systems' rules differ. On Windows, a folder replaces nothing,
 * not even an empty folder; and nothing can be moved while a file in it is open, as new files are for a moment, when a
 * virus scanner reads them.
 */

const heldCodes = ['EPERM', 'EACCES', 'EBUSY']
/** Whether another program has the file open, or the user lacks the right to change it: Windows doesn't tell which. */
export const isHeld = (error: unknown): boolean => heldCodes.includes((error as NodeJS.ErrnoException).code!)

const lookAt = (path: string) => lstatSync(path, { throwIfNoEntry: false })

function rename(from: string, to: string): void {
  try {
    renameSync(from, to)
  } catch (error) {
    const there = isHeld(error) && lookAt(to)
    if (!there) throw error
    if (there.isDirectory()) {
      // Fails with ENOTEMPTY, as `renameSync` does on other systems
      rmdirSync(to)
      renameSync(from, to)
    } else if (lookAt(from)?.isDirectory()) throw Object.assign(error as Error, { code: 'ENOTDIR' })
    else throw error
  }
}

/** Between the attempts, in milliseconds. */
const pauses = [10, 20, 40, 80, 160, 320, 640, 1280]
function* attempts(from: string, to: string): Generator<number, void> {
  for (const pause of pauses) {
    try {
      return rename(from, to)
    } catch (error) {
      if (!isHeld(error)) throw error
    }
    yield pause
  }
  rename(from, to)
}

/** A file replaces a file, and a folder an empty folder. Anything else in the way is an error, as for `rename`. */
export async function move(from: string, to: string): Promise<void> {
  for (const pause of attempts(from, to)) await wait(pause)
}
export function moveNow(from: string, to: string): void {
  const never = new Int32Array(new SharedArrayBuffer(4))
  for (const pause of attempts(from, to)) Atomics.wait(never, 0, 0, pause)
}

const whenFree = { recursive: true, maxRetries: 5, retryDelay: 100 }
/** Removes a file, or a folder with all that is in it. A missing one is an error only with `mustExist`. */
export const remove = (path: string, { mustExist = false } = {}): Promise<void> =>
  rm(path, { ...whenFree, force: !mustExist })
export const removeNow = (path: string): void => rmSync(path, { ...whenFree, force: true })
