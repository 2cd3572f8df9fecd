import { pick } from 'es-toolkit/object'
import { db } from '#app/database/handles.ts'
import {
  saveCredential,
  serverPasswordKey,
  serverTokenKey,
} from '#app/features/sources/server-credentials.ts'
import { isRecord } from '#app/lib/is-record.ts'
import { nativeBackupCipher, secureRandomHex } from '#app/platform/backup-cipher.ts'
import { secureStore } from '#app/platform/storage/secure-store.ts'
import type { Row } from './archive-format.ts'

/* Backups are shared and copied to the cloud, so logins travel only sealed under the user's passphrase. */

const SECRET_SERVER_COLUMNS = ['username']
const KEYCHAIN_SECRET_FIELDS = Object.entries({ sessionToken: serverTokenKey, password: serverPasswordKey })
const PBKDF2_ITERATIONS = 210_000
/** A hostile envelope could ask for hours of work. */
const MOST_ITERATIONS = 10_000_000

/** By server uuid: the row's secret `columns`, and what the secure store held. */
export type ServerSecretsBundle = Record<string, unknown>

export async function encryptString(plaintext: string, passphrase: string) {
  if (!passphrase) throw new Error('A passphrase is required to encrypt server logins')
  const parameters = {
    iterations: PBKDF2_ITERATIONS,
    saltHex: secureRandomHex(16),
    nonceHex: secureRandomHex(12),
  }
  const cipherHex = await nativeBackupCipher.seal({ ...parameters, plaintext, passphrase })
  return { v: 1, kdf: 'pbkdf2-sha256', ...parameters, cipherHex }
}

export async function decryptString(envelope: unknown, passphrase: string): Promise<string> {
  const { v, kdf, iterations, saltHex, nonceHex, cipherHex }: Row = isRecord(envelope) ? envelope : {}
  if (v !== 1 || kdf !== 'pbkdf2-sha256' || typeof iterations !== 'number' || iterations > MOST_ITERATIONS)
    throw new Error('Unsupported encrypted-backup format')
  const plaintext = await nativeBackupCipher.open({
    passphrase,
    iterations,
    saltHex: String(saltHex),
    nonceHex: String(nonceHex),
    cipherHex: String(cipherHex),
  })
  if (plaintext === null) throw new Error('Incorrect passphrase or corrupted backup')
  return plaintext
}

export const isWrongPassphrase = (error: unknown): boolean => /incorrect passphrase/i.test(String(error))

/** Returns the rows without their secrets, and those secrets together with the secure store's. */
export async function extractServerSecrets(servers: readonly Row[]) {
  const bundle: ServerSecretsBundle = {}
  for (const server of servers) {
    const uuid = String(server.uuid)
    const entry: Row = { columns: pick(server, SECRET_SERVER_COLUMNS) }
    for (const [field, keyOf] of KEYCHAIN_SECRET_FIELDS) {
      const secret = await secureStore.read(keyOf(uuid)).catch(() => null)
      if (secret) entry[field] = secret
    }
    bundle[uuid] = entry
  }
  return { redacted: servers.map((server) => ({ ...server, plexToken: null, username: null })), bundle }
}

export const mergeServerSecrets = (servers: readonly Row[], bundle: ServerSecretsBundle): Row[] =>
  servers.map((server) => {
    const entry = bundle[String(server.uuid)]
    return isRecord(entry) && isRecord(entry.columns)
      ? { ...server, ...pick(entry.columns, SECRET_SERVER_COLUMNS) }
      : server
  })

export const readServerUuids = async (): Promise<string[]> =>
  (await db.selectFrom('server').select('uuid').execute()).map(({ uuid }) => uuid)

export async function clearSessionTokens(serverUuids: readonly string[]): Promise<void> {
  for (const uuid of serverUuids) await secureStore.remove(serverTokenKey(uuid)).catch(() => {})
}

/** Earlier versions kept a Plex token in the server's row. */
const secretsOf = (entry: unknown): Row =>
  isRecord(entry) ? { sessionToken: isRecord(entry.columns) && entry.columns.plexToken, ...entry } : {}

export async function restoreSessionTokens(bundle: ServerSecretsBundle): Promise<void> {
  for (const [uuid, entry] of Object.entries(bundle))
    for (const [field, keyOf] of KEYCHAIN_SECRET_FIELDS) {
      const secret = secretsOf(entry)[field]
      if (secret && typeof secret === 'string') await saveCredential(keyOf(uuid), secret)
    }
}
