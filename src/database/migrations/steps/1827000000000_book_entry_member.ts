import { run, type Handle } from '#app/database/migrations/statements.ts'

export const bookEntryMemberUp = (db: Handle) =>
  run(
    db,
    `create view if not exists book_entry_member as
      select b.uuid as book_uuid, b.uuid as member_uuid from book b
      union all
      select l1.book_uuid as book_uuid, l2.book_uuid as member_uuid from book_link l1
      join book_link l2 on l2.group_uuid = l1.group_uuid and l2.book_uuid != l1.book_uuid`,
  )
export const bookEntryMemberDown = (db: Handle) => run(db, 'drop view if exists book_entry_member')
