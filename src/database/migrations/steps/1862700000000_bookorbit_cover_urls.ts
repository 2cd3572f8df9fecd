import { run, type Handle } from '#app/database/migrations/statements.ts'

/** ".../cover?medium=M&v=V" becomes ".../cover?t=V&medium=M&size=display". */
export const bookOrbitCoverUrlsUp = (db: Handle) =>
  run(
    db,
    ...['ebook_cover_url', 'audiobook_cover_url'].map(
      (url) => `update book set ${url} = substr(${url}, 1, instr(${url}, '?medium=') - 1)
        || '?t=' || substr(${url}, instr(${url}, '&v=') + 3)
        || '&medium=' || substr(
          ${url}, instr(${url}, '?medium=') + 8, instr(${url}, '&v=') - instr(${url}, '?medium=') - 8
        ) || '&size=display'
        where ${url} like '%/api/v1/books/%/cover?medium=%&v=%'
        and server_uuid in (select uuid from server where provider = 'bookorbit_manual')`,
    ),
  )
export const bookOrbitCoverUrlsDown = async () => {}
