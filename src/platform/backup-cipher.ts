import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js'

/* AES-256-GCM under a PBKDF2-SHA-256 key, with texts as UTF-8. Backups move between devices, so this can never change. */

type Parameters = { passphrase: string; saltHex: string; nonceHex: string; iterations: number }

const bytesOf = (hex: string) => new Uint8Array(hexToBytes(hex))

async function deriveKey({ passphrase, saltHex, iterations }: Parameters) {
  const material = await crypto.subtle.importKey(
    'raw',
    new TextEncoder().encode(passphrase),
    'PBKDF2',
    false,
    ['deriveKey'],
  )
  return crypto.subtle.deriveKey(
    { name: 'PBKDF2', hash: 'SHA-256', salt: bytesOf(saltHex), iterations },
    material,
    { name: 'AES-GCM', length: 256 },
    false,
    ['encrypt', 'decrypt'],
  )
}
const algorithm = ({ nonceHex }: Parameters) => ({ name: 'AES-GCM', iv: bytesOf(nonceHex) })

export const secureRandomHex = (byteCount: number): string =>
  bytesToHex(crypto.getRandomValues(new Uint8Array(byteCount)))

export const nativeBackupCipher = {
  async seal(given: Parameters & { plaintext: string }): Promise<string> {
    const sealed = await crypto.subtle.encrypt(
      algorithm(given),
      await deriveKey(given),
      new TextEncoder().encode(given.plaintext),
    )
    return bytesToHex(new Uint8Array(sealed))
  },
  /** Resolves to null for a wrong passphrase or an altered text. */
  async open(given: Parameters & { cipherHex: string }): Promise<string | null> {
    try {
      return new TextDecoder().decode(
        await crypto.subtle.decrypt(algorithm(given), await deriveKey(given), bytesOf(given.cipherHex)),
      )
    } catch {
      return null
    }
  },
}
