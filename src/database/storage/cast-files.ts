import { logger } from '#app/core/logging/logger.ts'
import { files } from '#app/platform/storage/files.ts'
import { dataDirectory } from '#app/platform/storage/folders.ts'

/*
 * A book's cast, for reading aloud in several voices, is a file that is named after the copy for which it was made, and
 * contains its uuid. Linked copies share it.
 */

const folder = `${dataDirectory}CharacterVoices/`
export const castFileOf = (bookUuid: string): string => `${folder}${bookUuid}.json`

/** Copies the cast of each book that is deleted to the first copy that is named for it, unless that has a later one. */
export async function passCastsOn(heirs: readonly { from: string; to: string }[]): Promise<void> {
  try {
    const names = new Set(heirs.length ? await files.list(folder).catch(() => []) : [])
    const isThere = (bookUuid: string) => names.has(`${bookUuid}.json`)
    const read = async (bookUuid: string) => JSON.parse(await files.readText(castFileOf(bookUuid)))
    for (const [from, [first]] of Map.groupBy(heirs, (heir) => heir.from)) {
      if (!isThere(from)) continue
      // The size is that of the ebook that goes
      const { ebookBytes: _, ...cast } = await read(from)
      if (isThere(first!.to) && (await read(first!.to)).updatedAt >= cast.updatedAt) continue
      await files.writeText(castFileOf(first!.to), JSON.stringify({ ...cast, bookUuid: first!.to }))
    }
  } catch (error) {
    logger.warn('[voices] could not keep the cast of a deleted book', error)
  }
}
