import { decodeUriOrKeep } from '#app/lib/addresses/decode-uri.ts'
import { withoutTrailingSlashes } from '#app/lib/addresses/trailing-slashes.ts'

/** The hosted service is one server, which has the same uuid in every library. */
export const LECTERN_CLOUD_SERVER_UUID = 'lectern-cloud-00-0000-0000-000000000001'

type Login = { username: string; password: string }

function withScheme(address: string): string {
  if (!address || /^https?:\/\//i.test(address)) return address
  const scheme = /^http:/i.test(address) ? 'http' : 'https'
  return `${scheme}://${address.replace(/^[a-z][a-z\d+.-]*:[/\\]+/i, '')}`
}

/**
 * Normalises the address that a user typed, and separates the login in it ("http://me:password@host"). Addresses are
 * stored in plain text and reach backups and other devices, so they must not hold a login.
 */
export function readSourceUrl(typed: string): { url: string; login: Login | null } {
  const url = withScheme(withoutTrailingSlashes(typed.trim()))
  const parsed = URL.parse(url)
  if (!parsed || !(parsed.username || parsed.password)) return { url, login: null }
  const login = {
    username: decodeUriOrKeep(parsed.username),
    password: decodeUriOrKeep(parsed.password),
  }
  Object.assign(parsed, { username: '', password: '' })
  return { url: withoutTrailingSlashes(parsed.href), login }
}
export const normalizeSourceUrl = (typed: string): string => readSourceUrl(typed).url
/** Chromium takes blanks in a host's name, and writes them as "%20". */
export const isServerAddress = (url: string): boolean => !(URL.parse(url)?.hostname ?? '%').includes('%')

/** Removes the login from an address that another device wrote. */
export function withoutUrlLogin(address: string): string {
  const { url, login } = readSourceUrl(address)
  return login ? url : address
}

export const toConnectionKindLabel = (kind: string): string =>
  kind === 'local' ? 'Local' : kind === 'relay' ? 'Relay' : 'Remote'

export const isLecternCloudServer = (server: { uuid: string; provider?: string | null }): boolean =>
  server.provider === 'lectern_cloud' || server.uuid === LECTERN_CLOUD_SERVER_UUID
