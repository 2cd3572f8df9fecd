/*
 * Replaces the partial unique index on the server's book ids with one that covers all rows. Books
 * with a null in either column still do not clash, because SQLite treats nulls as distinct.
 */
import { run, type Handle } from '#app/database/migrations/statements.ts'
import { createPartialIndex } from './1776200000000_add_server_book_uuid.ts'

/**
 * Both forms of the index share this name, so the present one has to go before the other can be
 * created.
 */
const drop = 'drop index if exists book_server_uuid_server_book_uuid_idx'

export const up = (db: Handle) =>
  run(
    db,
    drop,
    'create unique index book_server_uuid_server_book_uuid_idx on book (server_uuid, server_book_uuid)',
  )
export const down = (db: Handle) => run(db, drop, createPartialIndex)
