export type BookIdentifiers = { isbn13: string | null; asin: string | null; workId: string | null }
const EMPTY_BOOK_IDENTIFIERS: BookIdentifiers = { isbn13: null, asin: null, workId: null }

type Text = string | null | undefined
/** Books and stores write "urn:isbn:978-…", "ASIN=…" and the like. */
const cleaned = (text: Text): string =>
  (text ?? '')
    .trim()
    .replace(/^urn:/i, '')
    .replace(/^(?:isbn|asin|amazon|amzn|mobi-asin|audible)[:=]/i, '')
    .replace(/[\s-]/g, '')
    .toUpperCase()

const weighed = (digits: string, weightAt: (place: number) => number): number =>
  Array.from(digits, (digit, at) => (digit === 'X' ? 10 : Number(digit)) * weightAt(at)).reduce(
    (sum, value) => sum + value,
    0,
  )
const checkDigit13 = (first12: string): string =>
  String((10 - (weighed(first12, (at) => (at % 2 ? 3 : 1)) % 10)) % 10)
const isIsbn10 = (text: string): boolean =>
  /^\d{9}[\dX]$/.test(text) && weighed(text, (at) => 10 - at) % 11 === 0

/** Ten-digit numbers are turned into the newer form. */
export function parseIsbn13(text: Text): string | null {
  const isbn = cleaned(text)
  if (/^\d{13}$/.test(isbn)) return checkDigit13(isbn.slice(0, 12)) === isbn[12] ? isbn : null
  if (!isIsbn10(isbn)) return null
  const first12 = `978${isbn.slice(0, 9)}`
  return first12 + checkDigit13(first12)
}
export function normalizeAsin(text: Text): string | null {
  const asin = cleaned(text)
  return /^[A-Z\d]{10}$/.test(asin) && !isIsbn10(asin) ? asin : null
}
/** Names all editions of a work, alone or in an address. */
export function parseWorkId(text: Text): string | null {
  const trimmed = (text ?? '').trim()
  const id = (/\/works\/(OL\d+W)\b/i.exec(trimmed)?.[1] ?? trimmed).toUpperCase()
  return /^OL\d+W$/.test(id) ? id : null
}

/** The first of each kind; one text can be of two kinds. */
export function extractIdentifiers(texts: readonly Text[] | null | undefined): BookIdentifiers {
  let found = EMPTY_BOOK_IDENTIFIERS
  for (const text of texts ?? [])
    if (text && !/^\s*urn:uuid:/i.test(text))
      found = mergeIdentifiers(found, {
        isbn13: parseIsbn13(text),
        asin: normalizeAsin(text),
        workId: parseWorkId(text),
      })
  return found
}
const mergeIdentifiers = (first: BookIdentifiers, second: BookIdentifiers): BookIdentifiers => ({
  isbn13: first.isbn13 ?? second.isbn13,
  asin: first.asin ?? second.asin,
  workId: first.workId ?? second.workId,
})
