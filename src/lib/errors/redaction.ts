import { isKeyLike, replaceAddressKeys } from '#app/lib/addresses/address-keys.ts'

const hidden = '•••'

/*
 * Removes secrets and personal data from texts. Everything that is logged passes through here, including very long
 * answers of servers. So every repetition in these patterns has a limit: without one, a match that fails could take
 * minutes.
 */
const secretWord = String.raw`(?:token|passw|pwd|passphrase|passcode|secret|credential|(?:api|access|private)[-_]?key|session[-_]?id)`
const secretName = new RegExp(`${secretWord}|authorization|cookie`, 'i')
/** The characters between such a word and its value. */
const given = String.raw`[\w-]{0,40}\\*["']?\s*[:=]\s*`
/** The quotes have backslashes in JSON within JSON. */
const quoted = String.raw`(\\*)(["'])[^]*?(?:(?<!\\)\2\3|$)`
const hiddenValue = `$1$2$3${hidden}$2$3`

const secrets: [RegExp, string][] = [
  [new RegExp(String.raw`((?:authorization|cookie)${given})(?:${quoted}|[^\r\n]+)`, 'gi'), hiddenValue],
  [
    new RegExp(String.raw`(${secretWord}${given})(?:${quoted}|[[{][^\]}]*|[^\s"'\\&,;)}\]]+)`, 'gi'),
    hiddenValue,
  ],
  [/\b(bearer|basic|digest)\s+[\w.~+/=-]{8,}/gi, `$1 ${hidden}`],
  [/\beyJ[\w.-]{8,}/g, hidden],
]
const address = /\b[a-z][a-z\d+.-]{0,20}:\/\/[^\s"<>\\]+/gi
/**
 * Removes the login from an address: media servers have it in the query, other services behind "#", some catalogs in the
 * path. There it can also be an id, so the same text always has the same replacement.
 */
const withoutLogin = (found: string) =>
  replaceAddressKeys(
    found.replace(/\/\/[^/?#]*@/, `//${hidden}@`).replace(/([?#]).+/s, `$1${hidden}`),
    obfuscateId,
  )

/** The key of a personal catalog, in a path alone or in an address within another one. */
const catalogKey = /(opds(?:\\?\/|%2F))([\w-]{16,64})/gi
const withoutCatalogKey = (_: string, before: string, step: string) =>
  before + (isKeyLike(step) ? obfuscateId(step) : step)

const namePart = String.raw`[\p{L}\p{M}\p{N}_ .,%~&+()-]+`
const personal: [RegExp, string][] = [
  [address, '<address>'],
  [/[\w.+-]{1,64}@[\w-]{1,63}\.[\w.-]+/g, '<email>'],
  [new RegExp(String.raw`(?:[/\\]{1,2}${namePart}){3,}`, 'gu'), '<path>'],
]
const replaced = (text: string, rules: [RegExp, string][]) =>
  rules.reduce((now, [pattern, by]) => now.replace(pattern, by), text)

/** Text for the log, without passwords, tokens and cookies. */
export const redactLogText = (text: string): string =>
  replaced(text.replace(address, withoutLogin).replace(catalogKey, withoutCatalogKey), secrets)
/** Text that may leave the device, also without addresses, file paths and names of people. */
export const redactErrorText = (text: string): string => replaced(redactLogText(text), personal)
/** A field's value for the log. Its name tells whether it is secret, as the value can have any form. */
export const redactLogValue = (name: string, value: unknown): unknown =>
  value && typeof value !== 'number' && secretName.test(name) ? hidden : value

/** The 32-bit FNV-1a hash of a text's UTF-16 code units, as seven base-36 digits. */
export function fnv1a(text: string, start = 0x811c9dc5): string {
  let sum = start
  for (let at = 0; at < text.length; at++) sum = Math.imul(sum ^ text.charCodeAt(at), 0x01000193)
  return (sum >>> 0).toString(36).padStart(7, '0')
}
/** Replaces an id in log lines and change stamps. The same id always has the same replacement. */
export const obfuscateId = (id: string): string => fnv1a(id) + fnv1a(id, 0x2f1b3a57)
