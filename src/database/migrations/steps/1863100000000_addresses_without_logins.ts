import { sql } from 'kysely'
import type { Handle } from '#app/database/migrations/statements.ts'

/** "http://me:password@host" lay in the clear. Whoever needs the login signs in again, as it was never sent from there. */
export async function addressesWithoutLoginsUp(db: Handle) {
  const columns = [
    ['server', 'base_url'],
    ['server_connection', 'url'],
    ['server_connection', 'health_check_url'],
  ] as const
  for (const [table, column] of columns) {
    const { rows } = await sql
      .raw<{ uuid: string; address: string }>(
        `select uuid, ${column} as address from ${table} where ${column} like '%@%'`,
      )
      .execute(db)
    for (const { uuid, address } of rows) {
      const url = URL.parse(address)
      if (!url || !(url.username || url.password)) continue
      Object.assign(url, { username: '', password: '' })
      // the server may have the same address without a login too
      await sql`update or replace ${sql.table(table)} set ${sql.ref(column)} = ${url.href.replace(/\/$/, '')}
        where uuid = ${uuid}`.execute(db)
    }
  }
}
export const addressesWithoutLoginsDown = async () => {}
