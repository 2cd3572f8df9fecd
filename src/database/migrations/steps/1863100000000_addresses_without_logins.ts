import { sql } from 'kysely'
import type { Handle } from '#app/database/migrations/statements.ts'

/**
 * Removes logins from addresses such as "http://me:password@host", where they were stored unencrypted. They were never
 * used, so a user who needs one signs in again.
 */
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
      // The server may also have the same address without a login
      await sql`update or replace ${sql.table(table)} set ${sql.ref(column)} = ${url.href.replace(/\/$/, '')}
        where uuid = ${uuid}`.execute(db)
    }
  }
}
export const addressesWithoutLoginsDown = async () => {}
