import { md5 } from '@noble/hashes/legacy.js'
import { bytesToHex, randomBytes, utf8ToBytes } from '@noble/hashes/utils.js'
import { saveCredential } from '#app/features/sources/server-credentials.ts'
import { withoutTrailingSlashes } from '#app/lib/addresses/trailing-slashes.ts'
import { setOwnServers } from '#app/platform/network.ts'
import { secureStore } from '#app/platform/storage/secure-store.ts'

/** The token is the MD5 of password and salt, as Subsonic prescribes. The password itself is never stored. */
export type SubsonicCredentials = { baseUrl: string; username: string; token: string; salt: string }
export type SubsonicLogin = { baseUrl: string; username: string; password: string }

const NAVIDROME_KEY = 'music.navidrome.credentials'
const SALT_BYTES = 6

/** Cleans a typed address, because users also paste that of the server's web pages or of its API. */
export function normalizeSubsonicBaseUrl(typed: string): string {
  const text = typed.trim()
  const [, scheme = 'https://', host = '', path = ''] = /^(https?:\/\/)?([^/]*)(.*)$/is.exec(text) ?? []
  return host && `${scheme}${host}${withoutTrailingSlashes(path.replace(/\/(rest|app)(\/.*)?$/is, ''))}`
}

export const credentialsFromPassword = (
  { baseUrl, username, password }: SubsonicLogin,
  salt = bytesToHex(randomBytes(SALT_BYTES)),
): SubsonicCredentials => ({
  baseUrl: normalizeSubsonicBaseUrl(baseUrl),
  username: username.trim(),
  token: bytesToHex(md5(utf8ToBytes(password + salt))),
  salt,
})

function parseSubsonicCredentials(text: string | null): SubsonicCredentials | null {
  try {
    const { baseUrl, username, token, salt } = JSON.parse(text ?? '')
    const login = { baseUrl, username, token, salt }
    return baseUrl && Object.values(login).every((field) => typeof field === 'string') ? login : null
  } catch {
    return null
  }
}

export async function loadNavidromeCredentials() {
  const login = parseSubsonicCredentials(await secureStore.read(NAVIDROME_KEY))
  if (login) await setOwnServers('music', [login.baseUrl])
  return login
}
export async function saveNavidromeCredentials(login: SubsonicCredentials) {
  await setOwnServers('music', [login.baseUrl])
  await saveCredential(NAVIDROME_KEY, JSON.stringify(login))
}
export const clearNavidromeCredentials = () => secureStore.remove(NAVIDROME_KEY)
