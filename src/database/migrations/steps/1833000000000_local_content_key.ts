import { addColumns, dropColumns, run, type Handle } from '#app/database/migrations/statements.ts'

export async function localContentKeyUp(db: Handle) {
  await addColumns(db, 'book', { local_content_key: 'text' })
  await run(db, 'create index if not exists book_local_content_key_idx on book (local_content_key)')
}
export async function localContentKeyDown(db: Handle) {
  await run(db, 'drop index if exists book_local_content_key_idx')
  await dropColumns(db, 'book', 'local_content_key')
}
