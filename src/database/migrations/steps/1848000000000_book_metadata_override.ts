import { createTable, ifMissing, run, type Handle } from '#app/database/migrations/statements.ts'

const keys = {
  title: 'title',
  subtitle: 'subtitle',
  description: 'description',
  language: 'language',
  publication_date: 'publicationDate',
  isbn13: 'isbn13',
  asin: 'asin',
}
const override = (value: string) => `(select ${value} from book_metadata_override where book_uuid = new.uuid)`
// A key with the value null clears the column; a missing key keeps it
const rewrite = `update book set ${Object.entries(keys)
  .map(
    ([column, key]) => `${column} = case when ${override(`json_type(fields, '$.${key}')`)} is null
      then ${column} else ${override(`json_extract(fields, '$.${key}')`)} end`,
  )
  .join(',\n')} where uuid = new.uuid;`
const isOverridden = 'when exists (select 1 from book_metadata_override where book_uuid = new.uuid)'

/** Adds the user's own edits of a book, which take precedence over every sync. */
export async function bookMetadataOverrideUp(db: Handle) {
  await createTable(
    db,
    'book_metadata_override',
    {
      book_uuid: 'text primary key',
      fields: "text not null default '{}'",
      base: "text not null default '{}'",
      created_at: 'integer not null',
      updated_at: 'integer not null',
    },
    ifMissing,
  )
  await run(
    db,
    `create trigger if not exists book_metadata_override_on_update
      after update of ${Object.keys(keys).join(', ')} on book for each row ${isOverridden}
      begin ${rewrite} end`,
    `create trigger if not exists book_metadata_override_on_insert
      after insert on book for each row ${isOverridden}
      begin ${rewrite} end`,
  )
}
export const bookMetadataOverrideDown = (db: Handle) =>
  run(
    db,
    'drop trigger if exists book_metadata_override_on_update',
    'drop trigger if exists book_metadata_override_on_insert',
    'drop table if exists book_metadata_override',
  )
