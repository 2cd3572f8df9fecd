import { sql } from 'kysely'
import { run, type Handle } from './statements.ts'

/**
 * The columns that automatic linking read when two migrations were written. Existing libraries run neither again, so for
 * another column add a migration with a trigger of its own.
 */
const watched = {
  book: [
    'server_uuid',
    'server_book_uuid',
    'opds_entry_id',
    'local_content_key',
    'title',
    'isbn13',
    'asin',
    'patreon_post_id',
  ],
  book_to_creator: ['book_uuid', 'creator_uuid', 'role'],
  ebook: ['book_uuid', 'file_size_bytes', 'source_filename'],
  audiobook: ['book_uuid', 'file_size_bytes', 'duration_seconds', 'source_filename'],
  readaloud: ['book_uuid'],
  podcast: ['book_uuid'],
  book_link: ['group_uuid', 'book_uuid', 'book_key', 'origin'],
  book_group: ['primary_book_uuid', 'pinned_primary_book_uuid'],
  book_link_veto: ['book_key_a', 'book_key_b'],
}

export const raiseLinkInputVersion = 'update link_input_stamp set version = version + 1 where id = 1'

const trigger = (table: string, event: 'insert' | 'delete') => ({
  name: `link_input_${table}_${event}`,
  fires: `after ${event} on ${table} for each row`,
})
const updateTrigger = (table: string, columns: string[]) => ({
  name: `link_input_${table}_update`,
  fires: `after update of ${columns.join(', ')} on ${table} for each row
    when ${columns.map((column) => `old.${column} is not new.${column}`).join(' or ')}`,
})
const triggers = [
  ...Object.entries(watched).flatMap(([table, columns]) => [
    trigger(table, 'insert'),
    trigger(table, 'delete'),
    updateTrigger(table, columns),
  ]),
  updateTrigger('creator', ['name']),
]

export async function dropLinkInputTriggers(db: Handle) {
  const { rows } = await sql<{ name: string }>`select name from sqlite_schema
    where type = 'trigger' and name in (${sql.join(triggers.map(({ name }) => name))})`.execute(db)
  await run(db, ...rows.map(({ name }) => `drop trigger ${name}`))
}

export async function createLinkInputTriggers(db: Handle) {
  await dropLinkInputTriggers(db)
  await run(
    db,
    ...triggers.map(
      ({ name, fires }) => `create trigger ${name} ${fires} begin ${raiseLinkInputVersion}; end`,
    ),
  )
}
