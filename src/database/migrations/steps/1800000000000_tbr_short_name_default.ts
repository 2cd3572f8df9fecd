import { run, type Handle } from '#app/database/migrations/statements.ts'
import { tbrList } from './1785000000000_add_lists_and_fix_statuses.ts'

export const up = (db: Handle) =>
  run(db, `update list set short_name = 'TBR' where uuid = '${tbrList}' and short_name is null`)
export const down = (db: Handle) =>
  run(db, `update list set short_name = null where uuid = '${tbrList}' and short_name = 'TBR'`)
