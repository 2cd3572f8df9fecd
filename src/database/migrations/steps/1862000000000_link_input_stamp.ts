import {
  createLinkInputTriggers,
  dropLinkInputTriggers,
} from '#app/database/migrations/link-input-triggers.ts'
import { createTable, run, type Handle } from '#app/database/migrations/statements.ts'

/** Adds a stamp that shows whether anything has changed since books were last linked. */
export async function linkInputStampUp(db: Handle) {
  await createTable(db, 'link_input_stamp', {
    id: 'integer primary key',
    version: 'integer not null default 1',
    pass_version: 'integer',
    pass_matcher: 'integer',
    heal_version: 'integer',
  })
  await run(db, 'insert into link_input_stamp (id, version) values (1, 1)')
  await createLinkInputTriggers(db)
}
export async function linkInputStampDown(db: Handle) {
  await dropLinkInputTriggers(db)
  await run(db, 'drop table if exists link_input_stamp')
}
