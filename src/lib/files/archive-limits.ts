import { isDiskFull } from '#app/lib/errors/error-text.ts'

/*
 * What an archive may become on the disk. Everything that unpacks asks here: the host, and the app's own reader of
 * damaged archives.
 */

/**
 * Compression makes books and backups ten times smaller at best. An archive that was made to fill the disk (a zip bomb)
 * shrinks a thousand times.
 */
const mostExpansion = 100
const harmlessSize = 64 << 20

const UNSAFE = 'UNSAFE_ARCHIVE'
export const unsafeArchive = (why: string): Error =>
  Object.assign(new Error(`This archive is not safe to unpack: ${why}`), { code: UNSAFE })

/** Throws when so many bytes can't come from an honest archive of this size. */
export function checkExpansion(packed: number, unpacked: number): void {
  if (unpacked > harmlessSize && unpacked > packed * mostExpansion)
    throw unsafeArchive(`${packed} bytes would become ${unpacked}`)
}

/** Throws when the disk has no room. `free` is null when the system doesn't say. */
export function checkSpace(needed: number, free: number | null): void {
  if (free !== null && needed > free)
    throw Object.assign(new Error('ENOSPC: no space left on device'), { code: 'ENOSPC' })
}

/** Another way to unpack must not be tried after this: it would do what was refused, or fill the disk once more. */
export const isFinalUnpackError = (error: unknown): boolean =>
  (error as { code?: unknown } | null)?.code === UNSAFE || isDiskFull(error)
