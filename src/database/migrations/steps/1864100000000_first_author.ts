import { addColumns, type Handle, run, updateTrigger } from '#app/database/migrations/statements.ts'

const firstAuthor = `(
  select min(creator.name) from book_to_creator credit join creator on creator.uuid = credit.creator_uuid
  where credit.book_uuid = book.uuid and credit.role = 'aut')`
const update = (books: string) =>
  `update book set first_author = ${firstAuthor} where ${books} and first_author is not ${firstAuthor}`
/** What each trigger reacts to, and the books that it updates. */
const triggers = {
  first_author_added: [
    `after insert on book_to_creator for each row when new.role = 'aut'`,
    'uuid = new.book_uuid',
  ],
  first_author_removed: [
    `after delete on book_to_creator for each row when old.role = 'aut'`,
    'uuid = old.book_uuid',
  ],
  first_author_replaced: [
    'after update of book_uuid, creator_uuid, role on book_to_creator for each row',
    'uuid in (old.book_uuid, new.book_uuid)',
  ],
  first_author_renamed: [
    'after update of name on creator for each row when old.name <> new.name',
    'uuid in (select book_uuid from book_to_creator where creator_uuid = new.uuid)',
  ],
} as const

/** Stores each book's alphabetically first author with the book, because the library sorts by it. */
export async function firstAuthorUp(db: Handle) {
  await addColumns(db, 'book', { first_author: 'text' })
  await run(
    db,
    // A change of the first author alone isn't a change of the book's row
    'drop trigger book_trigger',
    updateTrigger('book').replace('each row', 'each row when old.first_author is new.first_author'),
    update('true'),
    ...Object.entries(triggers).map(
      ([name, [event, books]]) => `create trigger ${name} ${event} begin ${update(books)}; end`,
    ),
  )
}
export const firstAuthorDown = (db: Handle) =>
  run(
    db,
    ...Object.keys(triggers).map((name) => `drop trigger ${name}`),
    'drop trigger book_trigger',
    'alter table book drop column first_author',
    updateTrigger('book'),
  )
