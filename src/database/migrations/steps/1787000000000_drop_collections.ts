/*
 * Drops the collections, with the links first because they refer to `collection`.
 */
import { run, type Handle } from '#app/database/migrations/statements.ts'

export const up = (db: Handle) =>
  run(db, 'drop table if exists book_to_collection', 'drop table if exists collection')
