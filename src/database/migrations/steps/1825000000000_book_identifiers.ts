import { addMissingColumns, dropColumns, run, type Handle } from '#app/database/migrations/statements.ts'

const file = { file_size_bytes: 'integer', source_filename: 'text' }
export const identifierColumns = {
  book: { isbn13: 'text', asin: 'text' },
  ebook: file,
  audiobook: { ...file, duration_seconds: 'real' },
  readaloud: { ...file, duration_seconds: 'real' },
}

/** Also called by a later migration. */
export async function bookIdentifiersUp(db: Handle) {
  for (const [table, columns] of Object.entries(identifierColumns))
    await addMissingColumns(db, table, columns)
  await run(
    db,
    'create index if not exists book_isbn13_idx on book (isbn13)',
    'create index if not exists book_asin_idx on book (asin)',
    'create index if not exists audiobook_file_size_idx on audiobook (file_size_bytes)',
    'create index if not exists ebook_file_size_idx on ebook (file_size_bytes)',
  )
}
export async function bookIdentifiersDown(db: Handle) {
  await run(
    db,
    'drop index if exists ebook_file_size_idx',
    'drop index if exists audiobook_file_size_idx',
    'drop index if exists book_asin_idx',
    'drop index if exists book_isbn13_idx',
  )
  for (const [table, columns] of Object.entries(identifierColumns))
    await dropColumns(db, table, ...Object.keys(columns))
}
