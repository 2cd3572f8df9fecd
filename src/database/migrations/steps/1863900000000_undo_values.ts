import { type Handle, run } from '#app/database/migrations/statements.ts'

const keys = {
  title: 'title',
  subtitle: 'subtitle',
  description: 'description',
  language: 'language',
  publication_date: 'publicationDate',
  isbn13: 'isbn13',
  asin: 'asin',
}
const override = (value: string) => `(select ${value} from book_metadata_override where book_uuid = new.uuid)`
// Any other value than the edited one comes from the server
const renewBase = Object.entries(keys)
  .map(
    ([column, key]) => `update book_metadata_override set base = json_set(base, '$.${key}', new.${column})
      where book_uuid = new.uuid and json_type(fields, '$.${key}') is not null
        and json_extract(fields, '$.${key}') is not new.${column};`,
  )
  .join('\n')
const rewrite = `update book set ${Object.entries(keys)
  .map(
    ([column, key]) => `${column} = case when ${override(`json_type(fields, '$.${key}')`)} is null
      then ${column} else ${override(`json_extract(fields, '$.${key}')`)} end`,
  )
  .join(',\n')} where uuid = new.uuid;`

const createTriggers = (db: Handle, actions: string) =>
  run(
    db,
    ...[`update of ${Object.keys(keys).join(', ')}`, 'insert'].flatMap((event) => {
      const name = `book_metadata_override_on_${event.split(' ')[0]}`
      return [
        `drop trigger if exists ${name}`,
        `create trigger ${name} after ${event} on book for each row
          when exists (select 1 from book_metadata_override where book_uuid = new.uuid)
          begin ${actions} end`,
      ]
    }),
  )

/** What undoing an edit restores follows the server: a title that changes there is the one to go back to. */
export const undoValuesUp = (db: Handle) => createTriggers(db, `${renewBase} ${rewrite}`)
export const undoValuesDown = (db: Handle) => createTriggers(db, rewrite)
