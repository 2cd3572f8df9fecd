import { sql } from 'kysely'
import { db } from '#app/database/handles.ts'
import { saveCredential, serverTokenKey } from '#app/features/sources/server-credentials.ts'
import { machineTokenKey } from './resources.ts'

const TOKEN_PARAMETER = '&X-Plex-Token='
const PICTURE_COLUMNS = { book: 'audiobook_cover_url', creator: 'image_url' }

/**
 * Moves Plex tokens to the secure store. Earlier versions had them in the database: in the rows of servers and
 * machines, and at the end of every picture's address. Returns whether there were any.
 */
export async function moveStoredPlexTokens(): Promise<boolean> {
  const [servers, machines] = await Promise.all([
    db.selectFrom('server').select(['uuid', 'plexToken']).execute(),
    db.selectFrom('plexResource').select(['machineIdentifier', 'accessToken']).execute(),
  ])
  const tokens = [
    ...servers.map(({ uuid, plexToken }) => ({ key: serverTokenKey(uuid), token: plexToken })),
    ...machines.map((row) => ({ key: machineTokenKey(row.machineIdentifier), token: row.accessToken })),
  ]
  if (!tokens.some(({ token }) => token)) return false
  for (const { key, token } of tokens) if (token) await saveCredential(key, token)
  await db.transaction().execute(async (transaction) => {
    await transaction.updateTable('server').set({ plexToken: null }).execute()
    await transaction.updateTable('plexResource').set({ accessToken: null }).execute()
    for (const [table, name] of Object.entries(PICTURE_COLUMNS)) {
      const column = sql.ref(name)
      const tokenAt = sql`instr(${column}, ${TOKEN_PARAMETER})`
      await sql`update ${sql.table(table)} set ${column} = substr(${column}, 1, ${tokenAt} - 1)
        where ${tokenAt} > 0`.execute(transaction)
    }
  })
  return true
}
