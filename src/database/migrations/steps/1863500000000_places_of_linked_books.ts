import { type Handle, run } from '#app/database/migrations/statements.ts'

const triggers = {
  book_link_insert_unsent: 'after insert on book_link for each row',
  book_link_update_unsent: `after update of book_uuid, group_uuid on book_link for each row
    when old.book_uuid is not new.book_uuid or old.group_uuid is not new.group_uuid`,
}
const drops = Object.keys(triggers).map((name) => `drop trigger if exists ${name}`)

/** Marks the positions of newly linked books as unsent, because the servers of the other copies don't have them yet. */
export const placesOfLinkedBooksUp = (db: Handle) =>
  run(
    db,
    ...drops,
    ...Object.entries(triggers).map(
      ([name, fires]) => `create trigger ${name} ${fires} begin update position set unsent = 1
        where unsent = 0 and book_uuid in (select book_uuid from book_link where group_uuid = new.group_uuid); end`,
    ),
  )
export const placesOfLinkedBooksDown = (db: Handle) => run(db, ...drops)
