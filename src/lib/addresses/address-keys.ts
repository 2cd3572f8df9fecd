import { decodeUriOrKeep } from './decode-uri.ts'

/*
 * Some catalogs give each user a personal address, such as "/api/opds/KEY" or "/opds?apiKey=KEY". Whoever knows it reads as
 * that user, so the key is as secret as a password.
 */

const secretName =
  /(key|token|secret|passw(or)?d|passphrase|pwd|signature)$|(^|[^a-z])(auth|pass|sig|credentials?)$/i
/** What follows these in a path is the id of a part of the catalog. */
const beforeId =
  /^(librar(y|ies)|shel(f|ves)|collections?|categor(y|ies)|lists?|navcatalog|series|books?|authors?|genres?|tags?)$/i
export const HIDDEN_KEY = '•••'
const shortestKey = 16

/** "%2B" and "+" are the same in an address. */
export const isSamePart = (a: string, b: string): boolean =>
  a === b || decodeUriOrKeep(a) === decodeUriOrKeep(b)

/** Random ids and keys alternate between letters and digits; names consist of words and numbers. */
export const isKeyLike = (text: string): boolean =>
  text.length >= shortestKey &&
  (decodeUriOrKeep(text).match(/(?<=\d)(?=[a-z])|(?<=[a-z])(?=\d)/gi)?.length ?? 0) >= 2

/** Changes the steps of an address's path and the values of its query. */
export function mapAddressParts(
  address: string,
  change: (part: string, looksSecret: boolean) => string,
): string {
  const [, start, path, query = ''] = /^([a-z][a-z\d+.-]*:\/\/[^/?#]*)([^?#]*)(.*)$/is.exec(address) ?? []
  if (start === undefined || path === undefined) return address
  const steps = path.split('/')
  return (
    start +
    steps.map((step, at) => change(step, isKeyLike(step) && !beforeId.test(steps[at - 1] ?? ''))).join('/') +
    query.replace(/([?&#])([^=&#]*=)?([^&#]*)/g, (_, before: string, name = '', value: string) => {
      const looksSecret = value !== '' && (secretName.test(name.slice(0, -1)) || isKeyLike(value))
      return before + name + change(value, looksSecret)
    })
  )
}

/** Replaces what looks like a key in the path and the query of an address. */
export const replaceAddressKeys = (address: string, replacement: (key: string) => string): string =>
  mapAddressParts(address, (part, looksSecret) => (looksSecret ? replacement(part) : part))

/** Returns whether a key was hidden in the address: nothing can be requested from it. */
export const hasHiddenKey = (address: string): boolean => address.includes(HIDDEN_KEY)

export function addressKeysIn(address: string): string[] {
  const keys: string[] = []
  replaceAddressKeys(address, (key) => {
    keys.push(key)
    return key
  })
  return keys
}

/** Hides the keys of a catalog's address in the id of one of its books: some catalogs use full addresses as ids. */
export const withoutKeysOf = (address: string, id: string): string =>
  addressKeysIn(address).reduce(
    (open, key) =>
      // Short ones are ordinary words elsewhere
      isKeyLike(key)
        ? open.replaceAll(key, HIDDEN_KEY)
        : mapAddressParts(open, (part) => (isSamePart(part, key) ? HIDDEN_KEY : part)),
    id,
  )

/** Returns the part of an address that anybody may know: what comes before its first key. */
export function publicAddress(address: string): string {
  const [open = '', ...rest] = replaceAddressKeys(address, () => HIDDEN_KEY).split(HIDDEN_KEY)
  return rest.length ? open.replace(/[?#].*$/, '') : address
}
