import { CompiledQuery, type Transaction } from 'kysely'
import { db } from '#app/database/handles.ts'
import type { Database } from '#app/database/schema.ts'
import { WITHOUT_FOREIGN_KEYS_SQL } from './sqlite-driver.ts'

/**
 * A transaction that may leave rows whose book is gone, for the day when it comes back. Nothing is deleted along with
 * what it deletes. Other writes wait and keep their checks.
 */
export const withoutForeignKeys = <T>(work: (transaction: Transaction<Database>) => Promise<T>): Promise<T> =>
  db.connection().execute(async (connection) => {
    await connection.executeQuery(CompiledQuery.raw(WITHOUT_FOREIGN_KEYS_SQL))
    return connection.transaction().execute(work)
  })
