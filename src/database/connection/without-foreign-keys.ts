import { CompiledQuery, type Transaction } from 'kysely'
import { db } from '#app/database/handles.ts'
import type { Database } from '#app/database/schema.ts'
import { WITHOUT_FOREIGN_KEYS_SQL } from './sqlite-driver.ts'

/**
 * Runs a transaction without foreign keys, so that rows can stay when their book is deleted, in case it comes back.
 * Other writes wait and keep their checks.
 */
export const withoutForeignKeys = <T>(work: (transaction: Transaction<Database>) => Promise<T>): Promise<T> =>
  db.connection().execute(async (connection) => {
    await connection.executeQuery(CompiledQuery.raw(WITHOUT_FOREIGN_KEYS_SQL))
    return connection.transaction().execute(work)
  })
