/*
 * Some catalogs give each user a personal address, such as "/api/opds/KEY" or "/opds?apiKey=KEY". Whoever knows it reads as
 * that user, so the key is as secret as a password.
 */

const secretName = /key|token|auth|secret|pass|pwd|sig/i
const HIDDEN = '•••'

/** Random ids and keys mix letters and digits; names consist of words and numbers. */
const isKeyLike = (text: string): boolean =>
  text.length >= 16 && text.split(/[-_.~+% ]/).some((part) => /\d/.test(part) && /[a-z]/i.test(part))

/** Replaces what looks like a key in the path and the query of an address. */
export function replaceAddressKeys(address: string, replacement: (key: string) => string): string {
  const [, start, path, query = ''] = /^([a-z][a-z\d+.-]*:\/\/[^/?#]*)([^?#]*)(.*)$/is.exec(address) ?? []
  if (start === undefined || path === undefined) return address
  const replaced = (text: string) => (isKeyLike(text) ? replacement(text) : text)
  return (
    start +
    path.split('/').map(replaced).join('/') +
    query.replace(/([?&#])([^=&#]*)=([^&#]*)/g, (whole, before: string, name: string, value: string) =>
      value && (secretName.test(name) || isKeyLike(value)) ? `${before}${name}=${replacement(value)}` : whole,
    )
  )
}

export const hideAddressKeys = (address: string): string => replaceAddressKeys(address, () => HIDDEN)
/** Returns whether the address was hidden in part: nothing can be requested from it. */
export const hasHiddenKey = (address: string): boolean => address.includes(HIDDEN)

export function addressKeysIn(address: string): string[] {
  const keys: string[] = []
  replaceAddressKeys(address, (key) => {
    keys.push(key)
    return key
  })
  return keys
}
