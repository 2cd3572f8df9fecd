import { addColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

export const hardcoverUserBookOriginUp = (db: Handle) =>
  addColumns(db, 'book_provider_link', { provider_user_book_origin: 'text' })
export const hardcoverUserBookOriginDown = (db: Handle) =>
  dropColumns(db, 'book_provider_link', 'provider_user_book_origin')
