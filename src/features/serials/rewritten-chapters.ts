import { minBy } from 'es-toolkit/array'
import { db } from '#app/database/handles.ts'
import { announcePlaces, getBookPosition } from '#app/database/positions/positions.ts'
import { readChapter } from '#app/lib/publication/chapter-text.ts'
import { extractPath } from '#app/lib/publication/hrefs.ts'
import { findWords, lettersOf } from '#app/lib/publication/text-writer.ts'
import { locatorOrNull } from './progress.ts'

const QUOTE_LENGTH = 60
const QUOTES_TRIED = 20

/**
 * Finds the words at a share of the old text in the new one, or the next words that still exist. Returns their share.
 */
function shareInNewText(share: number, before: string, after: string): number | null {
  const at = Math.round(share * before.length)
  const letters = lettersOf(after)
  for (let tried = 0; tried < QUOTES_TRIED; tried++) {
    const quote = before.slice(at + tried * QUOTE_LENGTH, at + (tried + 1) * QUOTE_LENGTH)
    const places = [...findWords(letters, quote)].map(([from]) => from)
    const nearest = minBy(places, (from) => Math.abs(from - share * after.length))
    if (nearest !== undefined) return nearest / after.length
  }
  return null
}

/**
 * Keeps the stored place and the earlier spots at the same words after the author has rewritten the chapter. `before` and
 * `after` are its markup.
 */
export async function keepPlaceInChapter(
  bookUuid: string,
  href: string,
  before: string,
  after: string,
): Promise<void> {
  const [row, spots] = await Promise.all([
    getBookPosition(bookUuid),
    db.selectFrom('positionHistory').select(['uuid', 'locator']).where('bookUuid', '=', bookUuid).execute(),
  ])
  const isHere = (stored: unknown) => extractPath(locatorOrNull(stored)?.href ?? '') === extractPath(href)
  if (![row?.locator, row?.settledLocator, ...spots.map((spot) => spot.locator)].some(isHere)) return
  const [old, next] = [readChapter(before).text, readChapter(after).text]
  function moved(stored: unknown): string | undefined {
    const locator = locatorOrNull(stored)
    if (!locator || !isHere(stored)) return undefined
    const progression = shareInNewText(locator.locations?.progression ?? 0, old, next)
    if (progression === null) return undefined
    const character = Math.round(progression * next.length)
    return JSON.stringify({ ...locator, locations: { ...locator.locations, progression, character } })
  }
  for (const spot of spots) {
    const locator = moved(spot.locator)
    if (locator)
      await db.updateTable('positionHistory').set({ locator }).where('uuid', '=', spot.uuid).execute()
  }
  const [locator, settledLocator] = [moved(row?.locator), moved(row?.settledLocator)]
  if (!row || !(locator ?? settledLocator)) return
  await db
    .updateTable('position')
    .set({ ...(locator && { locator }), ...(settledLocator && { settledLocator }) })
    .where('bookUuid', '=', bookUuid)
    // A page that was turned since the row was read is newer
    .where('timestamp', '=', row.timestamp)
    .execute()
  await announcePlaces([bookUuid])
}
