import { run, type Handle } from '#app/database/migrations/statements.ts'
import { tbrList } from './1785000000000_add_lists_and_fix_statuses.ts'

export const up = (db: Handle) =>
  run(db, `update list set color = null where uuid = '${tbrList}' and color = 'gold'`)
export const down = (db: Handle) =>
  run(db, `update list set color = 'gold' where uuid = '${tbrList}' and color is null`)
