/*
 * Rebuilds four tables so that their reference to `server` cascades on delete. SQLite cannot alter
 * a foreign key of an existing table, so the full column lists are repeated here with the new
 * reference.
 */
import { rebuildTable, times, withoutForeignKeys, type Handle } from '#app/database/migrations/statements.ts'

const server = { server_uuid: 'text references server(uuid) on delete cascade' }
const tables = {
  collection: {
    uuid: 'text primary key not null',
    description: 'text',
    name: 'text not null',
    public: "text not null default 'true'",
    ...server,
    ...times,
  },
  creator: {
    uuid: 'text primary key not null',
    file_as: 'text',
    name: 'text not null',
    ...server,
    ...times,
  },
  series: { uuid: 'text primary key not null', name: 'text not null', ...server, ...times },
  tag: { uuid: 'text primary key not null', name: 'text not null', ...server, ...times },
}

/** Makes the data of a server be deleted with it. */
export async function up(db: Handle) {
  // Has to come before the first rebuild. With foreign keys enforced, SQLite deletes the rows of a
  // table before dropping it, and that would cascade into tables such as `book_to_tag`.
  await withoutForeignKeys(db)
  // The constraint names, such as `tag_name_server`, are the ones that the first schema uses.
  for (const [name, columns] of Object.entries(tables))
    await rebuildTable(db, name, columns, (table) =>
      table.addUniqueConstraint(`${name}_name_server`, ['name', 'server_uuid']),
    )
}
