import { db } from '#app/database/handles.ts'
import type { Locator } from '#app/lib/publication/locator.ts'

/* The last place that was projected into each linked copy, whether or not the copy took it. */

type PositionSeed = {
  bookUuid: string
  locator: Locator
  settledAt: number
  fromBookUuid: string
  confidence: 'exact' | 'approximate'
}

export async function upsertPositionSeed({ bookUuid, ...seed }: PositionSeed): Promise<void> {
  const columns = { ...seed, locator: JSON.stringify(seed.locator) }
  await db
    .insertInto('positionSeed')
    .values({ bookUuid, ...columns })
    .onConflict((conflict) => conflict.column('bookUuid').doUpdateSet(columns))
    .execute()
}
