import { migrateDatabase } from '#app/database/migrate.ts'
import { markMigrationsComplete } from '#app/database/migrations-gate.ts'

/** An empty library of the latest shape, open for `db`: `beforeAll(openLibrary)`. */
export async function openLibrary(): Promise<void> {
  const { error } = await migrateDatabase({})
  if (error) throw error
  markMigrationsComplete()
}
