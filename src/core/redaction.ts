const hidden = '•••'

/** What follows such a name is a secret, whatever writes it: a header, JSON, an address or a sentence. */
const secretName = String.raw`[\w-]*(?:token|passw|passphrase|secret|api[-_]?key|credential|session[-_]?id)[\w-]*`
const secrets: [RegExp, string][] = [
  // media servers sign in by the query of an address
  [/(\bhttps?:\/\/[^\s"'<>?#]*)\?[^\s"'<>#]*/gi, `$1?${hidden}`],
  [/(\b[a-z][a-z\d+.-]*:\/\/)[^\s/@"'<>]+@/gi, `$1${hidden}@`],
  [/((?:authorization|cookie)\\?["']?\s*[:=]\s*\\?["']?)[^"'\\\r\n}]+/gi, `$1${hidden}`],
  [/\b(bearer|basic|digest)\s+[\w.~+/=-]{8,}/gi, `$1 ${hidden}`],
  [/\beyJ[\w-]{8,}\.[\w.-]+/g, hidden],
  [new RegExp(String.raw`(${secretName}\\?["']?\s*[:=]\s*\\?["'])[^"'\\]+`, 'gi'), `$1${hidden}`],
  [new RegExp(String.raw`(${secretName}\s*[:=]\s*)[^\s"'\\&,;)}\]]+`, 'gi'), `$1${hidden}`],
]
const personal: [RegExp, string][] = [
  [/\b[a-z][a-z\d+.-]*:\/\/[^\s"'<>]+/gi, '<address>'],
  [/[\w.+-]+@[\w-]+\.[\w.-]+/g, '<email>'],
  [/(?:\/[\w .%-]+){3,}/g, '<path>'],
]
const replaced = (text: string, rules: [RegExp, string][]) =>
  rules.reduce((now, [pattern, by]) => now.replace(pattern, by), text)

/** For the log: without passwords, tokens and cookies. */
export const redactLogText = (text: string): string => replaced(text, secrets)
/** For what leaves the device: also without addresses, file paths and names of people. */
export const redactErrorText = (text: string): string => replaced(redactLogText(text), personal)

const digest = (text: string, start: number) => {
  let sum = start
  for (let at = 0; at < text.length; at++) sum = Math.imul(sum ^ text.charCodeAt(at), 0x01000193)
  return (sum >>> 0).toString(36).padStart(7, '0')
}
/** Stands for an id in log lines and change stamps: the same text always gives the same one. */
export const obfuscateId = (id: string): string => digest(id, 0x811c9dc5) + digest(id, 0x2f1b3a57)
