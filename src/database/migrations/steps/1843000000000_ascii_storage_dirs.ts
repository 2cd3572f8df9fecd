import { sql } from 'kysely'
import { updateEach, type Handle } from '#app/database/migrations/statements.ts'
import { nothingDownloaded } from './1809000000000_sanitize_storage_dirs.ts'

/** Converts "Café[7]" to "Cafe[7]". Names without an id at the end stay the same. */
export const asciiStorageDir = (dir: string) =>
  dir
    .split('/')
    .map((segment) =>
      segment.replace(/^(.*)(\[[^\]]+\])$/, (_, name: string, id: string) => {
        const ascii = name
          .normalize('NFKD')
          .replace(/[\u0300-\u036f]/g, '')
          .replace(/[^ -~]/g, '')
        return (ascii || 'Untitled') + id
      }),
    )
    .join('/')

export async function asciiStorageDirsUp(db: Handle) {
  const { rows } = await sql
    .raw<{ uuid: string; dir: string }>(
      `select uuid, storage_dir as dir from book where storage_dir glob '*[^ -~]*' and ${nothingDownloaded}`,
    )
    .execute(db)
  const changes = rows.map(({ uuid, dir }) => ({ uuid, value: asciiStorageDir(dir) }))
  await updateEach(db, 'book', 'storage_dir', changes)
}
export const asciiStorageDirsDown = async () => {}
