/*
 * Replaces nulls in `provider` and `managed` with the default texts. `coalesce` keeps a value that
 * is already set.
 */
import { run, type Handle } from '#app/database/migrations/statements.ts'
import { up as addServerProviderFields } from './1772200000000_add_server_provider_fields.ts'

export async function up(db: Handle) {
  // Comes first because the update fails if one of its columns does not exist.
  await addServerProviderFields(db)
  await run(
    db,
    `update server set provider = coalesce(provider, 'storyteller_manual'), managed = coalesce(managed, 'false')`,
  )
}
