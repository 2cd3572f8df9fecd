import { addColumns, dropColumns, run, type Handle } from '#app/database/migrations/statements.ts'

const covers = ['ebook_cover', 'audiobook_cover']

/** Separates the paths of local covers from the addresses on servers. */
export async function coverLocalPathUp(db: Handle) {
  await addColumns(db, 'book', { ebook_cover_local_path: 'text', audiobook_cover_local_path: 'text' })
  await run(
    db,
    ...covers.map(
      (cover) => `update book set ${cover}_local_path = ${cover}_url, ${cover}_url = null
        where ${cover}_url != '' and ${cover}_url not like 'http://%' and ${cover}_url not like 'https://%'`,
    ),
  )
}
export async function coverLocalPathDown(db: Handle) {
  await run(
    db,
    ...covers.map(
      (cover) => `update book set ${cover}_url = ${cover}_local_path where ${cover}_local_path != ''`,
    ),
  )
  await dropColumns(db, 'book', 'ebook_cover_local_path', 'audiobook_cover_local_path')
}
