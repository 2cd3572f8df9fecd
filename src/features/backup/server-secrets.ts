import { pick } from 'es-toolkit/object'
import { db } from '#app/database/handles.ts'
import { updateRows } from '#app/database/update-rows.ts'
import {
  allowLoginAt,
  deleteServerCredentials,
  type LoginScope,
  parseLoginScope,
  readLoginScope,
  saveCredential,
  serverPasswordKey,
  serverTokenKey,
  writeLoginScope,
} from '#app/features/sources/server-credentials.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import { nativeBackupCipher, secureRandomHex } from '#app/platform/backup-cipher.ts'
import { secureStore } from '#app/platform/storage/secure-store.ts'
import { BackupImportError, type Row } from './archive-format.ts'

/* Backups are shared and copied to the cloud, so they contain logins only encrypted with the user's passphrase. */

const SECRET_SERVER_COLUMNS = ['username']
const KEYCHAIN_SECRET_FIELDS = Object.entries({ sessionToken: serverTokenKey, password: serverPasswordKey })
const PBKDF2_ITERATIONS = 210_000
/** The highest accepted number of iterations: a manipulated file could otherwise demand hours of computation. */
const MOST_ITERATIONS = 10_000_000

/**
 * By server uuid: the secret `columns` of the row, and the contents of the secure store with the addresses to which
 * they may be sent. The addresses are encrypted too, because the backup's rows can be changed by anybody who can write
 * to the folder.
 */
export type ServerSecretsBundle = Record<string, unknown>

/** The passphrase is wrong, or one is needed. */
export class PassphraseError extends BackupImportError {}

export async function encryptString(plaintext: string, passphrase: string) {
  if (!passphrase) throw new Error('A passphrase is required to encrypt server logins')
  const parameters = {
    iterations: PBKDF2_ITERATIONS,
    saltHex: secureRandomHex(16),
    nonceHex: secureRandomHex(12),
  }
  const given = { ...parameters, plaintext, passphrase: passphrase.normalize() }
  const cipherHex = await nativeBackupCipher.seal(given)
  return { v: 1, kdf: 'pbkdf2-sha256', ...parameters, cipherHex }
}

export async function decryptString(envelope: unknown, passphrase: string): Promise<string> {
  const { v, kdf, iterations, saltHex, nonceHex, cipherHex }: Row = isRecord(envelope) ? envelope : {}
  if (v !== 1 || kdf !== 'pbkdf2-sha256' || typeof iterations !== 'number' || iterations > MOST_ITERATIONS)
    throw new Error('Unsupported encrypted-backup format')
  const sealed = {
    iterations,
    saltHex: String(saltHex),
    nonceHex: String(nonceHex),
    cipherHex: String(cipherHex),
  }
  // Some keyboards type a letter and its accent apart. Earlier versions encrypted with what came
  for (const form of new Set([passphrase.normalize(), passphrase, passphrase.normalize('NFD')])) {
    const plaintext = await nativeBackupCipher.open({ ...sealed, passphrase: form })
    if (plaintext !== null) return plaintext
  }
  throw new PassphraseError('Incorrect passphrase or corrupted backup')
}

/** Returns the rows without their secrets, and these secrets together with those of the secure store. */
export async function extractServerSecrets(servers: readonly Row[]) {
  const bundle: ServerSecretsBundle = {}
  for (const server of servers) {
    const uuid = String(server.uuid)
    const entry: Row = { columns: pick(server, SECRET_SERVER_COLUMNS) }
    for (const [field, keyOf] of KEYCHAIN_SECRET_FIELDS) {
      const secret = await secureStore.read(keyOf(uuid)).catch(() => null)
      if (secret) entry[field] = secret
    }
    const login = await readLoginScope(uuid).catch(() => null)
    if (login) entry.login = login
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

/** Call before server rows are replaced, so that no login is sent to an address of a new row with the same uuid. */
export async function bindLoginsToAddresses(arriving: readonly Row[]): Promise<void> {
  const here = await readServerUuids()
  for (const uuid of here) await readLoginScope(uuid)
  for (const uuid of arriving.map((server) => String(server.uuid)))
    if (!here.includes(uuid)) await deleteServerCredentials(uuid)
}

export async function clearSessionTokens(serverUuids: readonly string[]): Promise<void> {
  for (const uuid of serverUuids) await secureStore.remove(serverTokenKey(uuid)).catch(() => {})
}

/** Earlier versions stored a Plex token in the server's row. */
const secretsOf = (entry: unknown): Row =>
  isRecord(entry) ? { sessionToken: isRecord(entry.columns) && entry.columns.plexToken, ...entry } : {}

/**
 * Backups of earlier versions don't say to which addresses a login may be sent, and anybody who can write to the folder
 * could change those in the rows. If this device doesn't know them either, the user decides.
 */
export async function scopeEarlierLogins(
  bundle: ServerSecretsBundle,
  servers: readonly Row[],
  confirmAddresses: (origins: string[]) => Promise<boolean>,
): Promise<ServerSecretsBundle> {
  const unknown: { uuid: string; origin: string }[] = []
  for (const { uuid: id, baseUrl } of servers) {
    const uuid = String(id)
    const secrets = secretsOf(bundle[uuid])
    const hasLogin = KEYCHAIN_SECRET_FIELDS.some(([field]) => secrets[field])
    if (hasLogin && !parseLoginScope(secrets.login) && !(await readLoginScope(uuid)))
      unknown.push({ uuid, origin: URL.parse(String(baseUrl))?.origin ?? '' })
  }
  if (!unknown.length) return bundle
  const areTheirs = await confirmAddresses([...new Set(unknown.map(({ origin }) => origin))])
  const scoped = unknown.map(({ uuid, origin }) => {
    const secrets = secretsOf(bundle[uuid])
    const username = isRecord(secrets.columns) ? secrets.columns.username : null
    return [uuid, { ...secrets, login: { origins: areTheirs ? [origin] : [], username } }]
  })
  return { ...bundle, ...Object.fromEntries(scoped) }
}

/** Restores the logins. One without addresses keeps those that it has on this device. */
export async function restoreSessionTokens(bundle: ServerSecretsBundle): Promise<void> {
  for (const [uuid, entry] of Object.entries(bundle)) {
    const secrets = KEYCHAIN_SECRET_FIELDS.flatMap(([field, keyOf]) => {
      const secret = secretsOf(entry)[field]
      return secret && typeof secret === 'string' ? [[keyOf(uuid), secret] as const] : []
    })
    const scope: LoginScope | null = secrets.length ? parseLoginScope(secretsOf(entry).login) : null
    if (scope) {
      const here = await readLoginScope(uuid)
      // A login that isn't in the backup must not be sent to the backup's addresses
      await deleteServerCredentials(uuid)
      await writeLoginScope(uuid, scope)
      // The server may have moved since the backup, and the user signed in there
      await allowLoginAt(uuid, here?.origins ?? [])
    }
    for (const [key, secret] of secrets) await saveCredential(key, secret)
    if (!secrets.length) continue
    await readLoginScope(uuid)
    // The library can have visited the restored server before its login was here
    await updateRows(
      db,
      'serverConnection',
      { serverUuid: uuid, lastStatus: 'auth_failed' },
      { lastStatus: null, lastError: null },
    )
  }
}
