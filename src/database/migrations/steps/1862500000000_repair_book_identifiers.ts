import {
  createLinkInputTriggers,
  raiseLinkInputVersion,
} from '#app/database/migrations/link-input-triggers.ts'
import { columnsOf, missingColumns, run, type Handle } from '#app/database/migrations/statements.ts'
import { bookIdentifiersUp, identifierColumns } from './1825000000000_book_identifiers.ts'

/** Adds the identifiers to databases that lack them, and links their books again. */
export async function repairBookIdentifiersUp(db: Handle) {
  let missing = 0
  for (const [table, columns] of Object.entries(identifierColumns))
    missing += (await missingColumns(db, table, columns)).length
  await bookIdentifiersUp(db)
  if (!missing || !(await columnsOf(db, 'link_input_stamp')).length) return
  await createLinkInputTriggers(db)
  await run(db, raiseLinkInputVersion)
}
export const repairBookIdentifiersDown = async () => {}
