import { decodeJson } from '#app/database/migrations/preference-rows.ts'
import { updateEach, type Handle } from '#app/database/migrations/statements.ts'

const safeArea = 64

async function moveMargins(db: Handle, by: number) {
  for (const table of ['preferences', 'book_preferences']) {
    const rows = await db
      .selectFrom(table)
      .select(['uuid', 'value'])
      .where('name', '=', 'typography')
      .execute()
    const changes = rows.flatMap(({ uuid, value }) => {
      const typography = decodeJson(value) as Record<string, unknown> | null | undefined
      const moved = ['topMargin', 'bottomMargin'].flatMap((margin) => {
        const old = typography?.[margin]
        return typeof old === 'number' ? [[margin, Math.max(0, old + by)]] : []
      })
      if (!moved.length) return []
      return { uuid, value: JSON.stringify({ ...typography, ...Object.fromEntries(moved) }) }
    })
    await updateEach(db, table, 'value', changes)
  }
}

/** Converts the margins, which are now measured from the safe area and not from the edge of the screen. */
export const voduroMarginsOverSafeAreaUp = (db: Handle) => moveMargins(db, -safeArea)
export const voduroMarginsOverSafeAreaDown = (db: Handle) => moveMargins(db, safeArea)
