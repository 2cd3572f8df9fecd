import { createTable, run, type Handle } from '#app/database/migrations/statements.ts'

const server = { server_uuid: 'text not null references server(uuid) on delete cascade' }

export async function bookOrbitUp(db: Handle) {
  await createTable(
    db,
    'bookorbit_book',
    { ...server, remote_id: 'integer not null', library_id: 'integer not null', data: 'text not null' },
    (table) => table.ifNotExists().addPrimaryKeyConstraint('bookorbit_book_pk', ['server_uuid', 'remote_id']),
  )
  await createTable(
    db,
    'bookorbit_state',
    { ...server, book_id: 'integer not null', kind: 'text not null', data: 'text not null' },
    (table) =>
      table.ifNotExists().addPrimaryKeyConstraint('bookorbit_state_pk', ['server_uuid', 'book_id', 'kind']),
  )
  await createTable(
    db,
    'bookorbit_annotation',
    {
      uuid: 'text primary key not null',
      book_uuid: 'text not null references book(uuid) on delete cascade',
      ...server,
      remote_book_id: 'integer not null',
      remote_id: 'integer',
      remote_json: 'text',
      pending: 'text',
      error: 'text',
      version: 'integer not null default 1',
    },
    (table) => table.ifNotExists(),
  )
  await run(db, 'create index if not exists bookorbit_annotation_book on bookorbit_annotation (book_uuid)')
}
export const bookOrbitDown = (db: Handle) =>
  run(
    db,
    'drop table if exists bookorbit_annotation',
    'drop table if exists bookorbit_state',
    'drop table if exists bookorbit_book',
  )
