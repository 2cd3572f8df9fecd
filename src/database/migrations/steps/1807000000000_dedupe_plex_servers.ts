import { run, type Handle } from '#app/database/migrations/statements.ts'

const books = 'select uuid from book where server_uuid in (select uuid from plex_dupe_servers)'

/** Keeps one row for each library of a Plex server: the one in use, else the one that was changed last. */
export const up = (db: Handle) =>
  run(
    db,
    `create temp table plex_dupe_servers as select uuid from (
        select uuid, row_number() over (
          partition by plex_machine_identifier, plex_section_id
          order by enabled = 'true' desc, updated_at desc
        ) as place from server
        where provider = 'plex_manual' and plex_machine_identifier is not null and plex_section_id is not null
      ) where place > 1`,
    `delete from position where book_uuid in (${books})`,
    `delete from book where uuid in (${books})`,
    'delete from server_connection where server_uuid in (select uuid from plex_dupe_servers)',
    'delete from server where uuid in (select uuid from plex_dupe_servers)',
    'drop table plex_dupe_servers',
    `create unique index if not exists server_plex_machine_section_uniq
        on server (plex_machine_identifier, plex_section_id)
        where provider = 'plex_manual' and plex_machine_identifier is not null and plex_section_id is not null`,
  )
export const down = (db: Handle) => run(db, 'drop index if exists server_plex_machine_section_uniq')
