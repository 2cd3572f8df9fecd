import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'

/** An encryption key, and the account under which the system's keyring has it. */
export type Lock = { account: string; key: Buffer }

// On Linux every other store would forget the key at the next restart of the computer
async function entry(account: string) {
  // Only now, as it doesn't load on a Windows that lacks Microsoft's "Visual C++ Redistributable"
  const { AsyncEntry } = await import('@napi-rs/keyring')
  return new AsyncEntry('Lectern Voduro', account, { linux: { store: 'secret-service' } })
}
/** A keyring may wait for a prompt that nobody sees. */
const withTimeout = <T>(work: Promise<T>): Promise<T> =>
  Promise.race([
    work,
    sleep(30_000, undefined, { ref: false }).then(() => Promise.reject(new Error('No answer'))),
  ])

/** Null where the system has no keyring that works. */
export async function createLock(): Promise<Lock | null> {
  const lock = { account: randomUUID(), key: randomBytes(32) }
  try {
    const kept = await entry(lock.account)
    await withTimeout(kept.setPassword(lock.key.toString('base64')))
    return (await kept.getPassword()) === lock.key.toString('base64') ? lock : null
  } catch {
    return null
  }
}

/** Null when the keyring no longer has the key. */
export async function findLock(account: string): Promise<Lock | null> {
  try {
    const key = await withTimeout((await entry(account)).getPassword())
    return key ? { account, key: Buffer.from(key, 'base64') } : null
  } catch {
    throw new Error("User interaction is not allowed: unlock this computer's keyring and try again")
  }
}

const cipher = 'aes-256-gcm'
export function seal({ key }: Lock, text: string): string {
  const start = randomBytes(12)
  const sealing = createCipheriv(cipher, key, start)
  const sealed = Buffer.concat([sealing.update(text, 'utf8'), sealing.final()])
  return Buffer.concat([start, sealing.getAuthTag(), sealed]).toString('base64')
}
export function unseal({ key }: Lock, sealed: string): string {
  const bytes = Buffer.from(sealed, 'base64')
  const opening = createDecipheriv(cipher, key, bytes.subarray(0, 12), { authTagLength: 16 })
  opening.setAuthTag(bytes.subarray(12, 28))
  return opening.update(bytes.subarray(28), undefined, 'utf8') + opening.final('utf8')
}
