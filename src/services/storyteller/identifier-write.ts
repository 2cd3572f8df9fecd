import { isEqual } from 'es-toolkit'
import { uniqBy } from 'es-toolkit/array'
import { logger } from '#app/core/logging/logger.ts'
import { normalizeAsin, parseIsbn13 } from '#app/database/books/identifiers.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { getServer } from '#app/database/servers/servers.ts'
import { readServerToken } from '#app/features/sources/server-credentials.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import { httpError, httpStatusOf } from '#app/lib/errors/failure-code.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import {
  fileOf,
  type IdentifierRelation,
  identifierRelation,
  identifierTypeUuid,
  readExistingIdentifiers,
} from './metadata-update.ts'
import { parseStorytellerPermissions } from './permissions.ts'
import { readJson, signedInRequest, type StorytellerSession } from './signed-in-request.ts'
import { bookPath } from './urls.ts'

/** A local copy from which a format was uploaded. */
type IdentifierHolder = { format: BookFormat; isbn13: string | null; asin: string | null }
/** `format` is where it is stored on the server: null means the book itself. */
type IdentifierAddition = { kind: string; value: string; format: BookFormat | null }
type IdentifierWritePlan =
  | { kind: 'skip'; reason: 'not-a-book' | 'external-data' | 'nothing-new' }
  | { kind: 'write'; identifiers: IdentifierRelation[]; added: IdentifierAddition[] }
type IdentifierWriteResult =
  | { status: 'skipped'; reason: string }
  | { status: 'failed'; httpStatus: number | null }
  | { status: 'written'; added: IdentifierAddition[] }

export const uploadIdentifierAdditions = (holders: readonly IdentifierHolder[]): IdentifierAddition[] =>
  holders.flatMap(({ format, isbn13, asin }) => [
    ...(isbn13 ? [{ kind: 'isbn-13', value: isbn13, format }] : []),
    ...(asin ? [{ kind: format === 'audiobook' ? 'audible' : 'asin', value: asin, format }] : []),
  ])

function normalizeValue(kind: string, value: string): string {
  if (kind === 'isbn-13') return parseIsbn13(value) ?? value.trim()
  if (kind === 'asin' || kind === 'audible') return normalizeAsin(value) ?? value.trim().toUpperCase()
  return value.trim()
}

/**
 * Returns the identifiers to send, or the reason to send none. The server replaces a book's whole list, so it contains
 * all existing ones.
 */
export function planIdentifierWrite(
  book: unknown,
  types: unknown,
  additions: readonly IdentifierAddition[],
): IdentifierWritePlan {
  if (!isRecord(book)) return { kind: 'skip', reason: 'not-a-book' }
  if (Array.isArray(book.externalData) && book.externalData.length)
    return { kind: 'skip', reason: 'external-data' }
  const held = readExistingIdentifiers(book)
  const added: IdentifierAddition[] = []
  for (const { kind, format, ...offered } of additions) {
    const typeUuid = identifierTypeUuid(types, kind)
    const value = normalizeValue(kind, offered.value)
    const file = format && fileOf(book, format)
    const isTaken = held.some(
      (other) =>
        other.kind === kind && (isEqual(other.file, file) || normalizeValue(kind, other.value) === value),
    )
    if (!typeUuid || !value || isTaken) continue
    held.push({ typeUuid, kind, value, file })
    added.push({ kind, value, format: file && format })
  }
  if (!added.length) return { kind: 'skip', reason: 'nothing-new' }
  const identifiers = uniqBy(held.map(identifierRelation), (relation) => JSON.stringify(relation))
  return { kind: 'write', identifiers, added }
}

async function writeStorytellerIdentifiers({
  serverBookUuid,
  additions,
  ...session
}: StorytellerSession & {
  serverBookUuid: string
  additions: readonly IdentifierAddition[]
}): Promise<IdentifierWriteResult> {
  const path = bookPath(serverBookUuid)
  try {
    const [book, types] = await Promise.all([readJson(session, path), readJson(session, '/identifiers')])
    const plan = planIdentifierWrite(book, types, additions)
    if (plan.kind === 'skip') return { status: 'skipped', reason: plan.reason }
    const body = JSON.stringify({ identifiers: plan.identifiers })
    const { ok, status } = await signedInRequest(session, `${path}/identifiers`, { method: 'PUT', body })
    if (!ok) throw httpError(`write refused ${status}`, status)
    return { status: 'written', added: plan.added }
  } catch (error) {
    logger.warn(`[StorytellerIdentifiers] write failed for ${serverBookUuid}`, { error: errorText(error) })
    return { status: 'failed', httpStatus: httpStatusOf(error) ?? null }
  }
}

/** Adds the ISBN and ASIN of local copies to the server's book to which they were uploaded. Never rejects. */
export async function sendUploadIdentifiers({
  serverUuid,
  serverBookUuid,
  holders,
}: {
  serverUuid: string
  serverBookUuid: string
  holders: readonly IdentifierHolder[]
}): Promise<void> {
  const additions = uploadIdentifierAdditions(holders)
  if (!additions.length) return
  try {
    const { provider, baseUrl, userPermissions } = await getServer(serverUuid)
    if (provider !== 'storyteller_manual') return
    if (!parseStorytellerPermissions(userPermissions)?.bookUpdate)
      return logger.info('[UploadIdentifiers] skipped: no bookUpdate permission')
    const token = await readServerToken(serverUuid)
    if (!token) return
    const result = await writeStorytellerIdentifiers({ baseUrl, token, serverBookUuid, additions })
    logger.info('[UploadIdentifiers] result', { serverBookUuid, ...result })
  } catch (error) {
    logger.warn('[UploadIdentifiers] failed', { error: errorText(error) })
  }
}
