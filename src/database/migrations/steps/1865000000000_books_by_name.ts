import { type Handle, run } from '#app/database/migrations/statements.ts'

/** Finds the books of an author, a series or a tag without going through those of all others. */
export const booksByNameUp = (db: Handle) =>
  run(
    db,
    'create index book_to_creator_creator_idx on book_to_creator (creator_uuid, role, book_uuid)',
    'create index book_to_series_series_idx on book_to_series (series_uuid, book_uuid)',
    'create index book_to_tag_tag_idx on book_to_tag (tag_uuid, book_uuid)',
  )
export const booksByNameDown = (db: Handle) =>
  run(
    db,
    'drop index book_to_creator_creator_idx',
    'drop index book_to_series_series_idx',
    'drop index book_to_tag_tag_idx',
  )
