import {
  addColumns,
  createTable,
  dropColumns,
  run,
  type Handle,
} from '#app/database/migrations/statements.ts'

export async function readaloudCreateUp(db: Handle) {
  await addColumns(db, 'server', { user_permissions: 'text', user_permissions_checked_at: 'integer' })
  await createTable(db, 'readaloud_create_job', {
    uuid: 'text primary key',
    entry_book_uuid: 'text not null',
    server_uuid: 'text not null',
    target_server_book_uuid: 'text not null',
    ebook_holder_uuid: 'text',
    audiobook_holder_uuid: 'text',
    align_after: 'integer not null default 1',
    state: 'text not null',
    progress: 'real',
    stage: 'text',
    queue_position: 'integer',
    error: 'text',
    uploaded_at: 'integer',
    process_requested_at: 'integer',
    paused: 'integer not null default 0',
    notified: 'integer not null default 0',
    created_at: 'integer not null',
    updated_at: 'integer not null',
  })
  await run(
    db,
    'create index if not exists readaloud_create_job_entry_idx on readaloud_create_job (entry_book_uuid)',
  )
}
export async function readaloudCreateDown(db: Handle) {
  await run(db, 'drop table if exists readaloud_create_job')
  await dropColumns(db, 'server', 'user_permissions_checked_at', 'user_permissions')
}
