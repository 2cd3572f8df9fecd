import { compact } from 'es-toolkit/array'
import { pick } from 'es-toolkit/object'
import { logger } from '#app/core/logging/logger.ts'
import { getBookKeyFields } from '#app/database/books/lookups.ts'
import { decodeJsonObject } from '#app/database/json-columns.ts'
import { COMPLETION_THRESHOLD } from '#app/database/shelves/completion.ts'
import { getBookStatus } from '#app/database/shelves/statuses.ts'
import { finiteOrNull } from '#app/lib/json/finite-or-null.ts'
import { type RateLimitInfo } from '#app/services/hardcover/client.ts'
import {
  type BookProviderLink,
  findLinkedUserBook,
  forgetMatches,
  getBookProviderLink,
  loadMatchableEntry,
  type MatchableEntry,
  setBookProviderUserBookId,
} from '#app/services/hardcover/links.ts'
import { existingLink, matchEntry } from '#app/services/hardcover/matcher.ts'
import {
  addText,
  HARDCOVER_STATUS,
  localDateString,
  mayRevertUserBook,
  progressFields,
  remoteProgression,
  type SessionProgress,
  statusToHardcover,
  wouldMoveBackward,
} from '#app/services/hardcover/rules.ts'
import {
  deleteUserBook,
  insertUserBook,
  insertUserBookRead,
  latestUserBookRead,
  progressBasis,
  updateUserBook,
  updateUserBookRead,
  type UserBookFields,
  userBookRevertFacts,
} from '#app/services/hardcover/user-books.ts'
import { isWritten, type ProviderOutboxRow } from './outbox.ts'

type Payload = Record<string, unknown>
type Change = { kind: string; payload: Payload }
/** `rateLimit` comes from the last request. */
type SendResult = { outcome: 'sent' | 'blocked' | 'dropped'; rateLimit?: RateLimitInfo | null }
type Target = Awaited<ReturnType<typeof findLinkedUserBook>> & {
  token: string
  bookKey: string
  editionId?: number
}

/**
 * A change can wait for weeks, such as for a new sign-in. If the book's status was changed on another device or a server
 * since then, the present one is sent. Of a book that was finished, no earlier place is sent: returns null for that. If
 * Hardcover has no status for such a book, which may have been finished before the account was linked, it gets that in
 * place of the progress.
 */
async function asOfNow(row: ProviderOutboxRow, entry: Target['entry']): Promise<Change | null> {
  const { kind, bookUuid } = row
  const payload = decodeJsonObject(row.payload) ?? {}
  const change = { kind, payload }
  const status = await getBookStatus(bookUuid)
  if (!status) return change
  const statusId = statusToHardcover(status.name)
  const present = { kind: 'state', payload: { statusId, date: localDateString(status.setAt) } }
  const { reading, read } = HARDCOVER_STATUS
  if (kind === 'progress' && statusId === read) {
    if (!entry?.statusId) return present
    return Number(payload['progression']) < COMPLETION_THRESHOLD ? null : change
  }
  const began = [reading, read]
  const isOutdated = began.some((id) => id === payload['statusId'])
    ? statusId !== payload['statusId']
    : // A book can be put on a list on purpose while it is read
      began.some((id) => id === statusId) && status.setAt > Number(payload['at'])
  return isOutdated ? present : change
}

/** Returns null when there is nothing to send. Keeps what the user has entered on Hardcover. */
function fieldsFor({ kind, payload }: Change, { editionId, entry }: Target): UserBookFields | null {
  const { statusId, rating, text } = payload
  const date = typeof payload['date'] === 'string' ? payload['date'] : undefined
  if (kind === 'state' && typeof statusId === 'number') {
    if (entry?.statusId === statusId) return { statusId }
    const { reading, wantToRead } = HARDCOVER_STATUS
    // A book that was paused or finished there was started long ago
    const isFirstStart = statusId === reading && (entry?.statusId ?? wantToRead) === wantToRead
    return {
      statusId,
      editionId,
      ...(isFirstStart && { firstStartedReadingDate: date }),
      ...(statusId === HARDCOVER_STATUS.read && { lastReadDate: date }),
    }
  }
  if (kind === 'rating') return { rating: typeof rating === 'number' ? rating : null }
  if (typeof text !== 'string') return null
  if (kind === 'note') return { privateNotes: addText(entry?.note, text) }
  if (kind !== 'review') return null
  const hasSpoilers = payload['hasSpoilers'] === true
  return {
    reviewMarkdown: addText(entry?.review, text),
    ...((hasSpoilers || !entry?.review) && { reviewHasSpoilers: hasSpoilers }),
  }
}

/** Updates or creates the user's entry, and stores its id with the match. */
async function saveEntry(
  { token, bookKey, bookId, entry, defaultPrivacyId }: Target,
  fields: UserBookFields,
) {
  const saved = entry
    ? await updateUserBook(token, entry.id, fields)
    : await insertUserBook(token, { bookId, privacySettingId: defaultPrivacyId, ...fields })
  await setBookProviderUserBookId(bookKey, String(saved.id), { created: !entry })
  return saved
}

async function sendProgress(target: Target, payload: Payload): Promise<RateLimitInfo | null> {
  const { token, bookId, editionId } = target
  const progress: SessionProgress = {
    progression: Number(payload['progression']),
    seconds: finiteOrNull(payload['seconds']),
    medium: payload['medium'] === 'audio' ? 'audio' : 'text',
  }
  const basis = await progressBasis(token, bookId, editionId)
  const place = progressFields(progress, basis)
  if (!place) {
    logger.info('[reading-accounts] progress: no pages or length to measure')
    return basis.rateLimit
  }
  const today = localDateString(Date.now())
  // A rating that was sent first creates an entry without a status
  const entry = target.entry?.statusId
    ? target.entry
    : await saveEntry(target, {
        statusId: HARDCOVER_STATUS.reading,
        editionId,
        firstStartedReadingDate: today,
      })
  const { read, rateLimit } = await latestUserBookRead(token, entry.id)
  const fields = { ...place, editionId }
  // Hardcover ends the reading when a book becomes "Read". Its end isn't the start of another one
  const isOver = read ? read.finishedAt : target.entry?.statusId === HARDCOVER_STATUS.read
  if (isOver && progress.progression >= COMPLETION_THRESHOLD) return rateLimit
  if (!read || read.finishedAt)
    return (await insertUserBookRead(token, entry.id, { ...fields, startedAt: today })).rateLimit
  if (payload['force'] !== true && wouldMoveBackward(remoteProgression(read, basis), progress.progression)) {
    logger.info('[reading-accounts] progress: Hardcover is further on, kept')
    return rateLimit
  }
  // After listening and reading, Hardcover has both measures, of which the other one would stay behind
  const medium = progress.medium === 'text' ? 'audio' : 'text'
  const other = progressFields({ ...progress, seconds: null, medium }, basis)
  const measures = {
    ...(read.progressPages !== null && pick(other ?? {}, ['progressPages'])),
    ...(read.progressSeconds !== null && pick(other ?? {}, ['progressSeconds'])),
  }
  return (await updateUserBookRead(token, read.id, { ...measures, ...fields })).rateLimit
}

/**
 * Removes a "started reading" that this app sent, unless the user has changed the entry since. It may have been sent
 * for a linked copy.
 */
async function sendRevert(token: string, bookKeys: readonly string[]): Promise<'sent' | 'dropped'> {
  const links = compact(await Promise.all(bookKeys.map((key) => getBookProviderLink(key))))
  const started = links.find((link) => link.providerUserBookOrigin === 'app')
  const entryId = finiteOrNull(started?.providerUserBookId)
  const origin = started?.providerUserBookOrigin
  if (entryId === null || !origin) return 'dropped'
  const facts = await userBookRevertFacts(token, entryId)
  if (facts && !mayRevertUserBook({ ...facts, origin })) {
    logger.info('[reading-accounts] revert: entry kept, it holds more than a start')
    return 'dropped'
  }
  if (facts) {
    await deleteUserBook(token, entryId)
    logger.info('[reading-accounts] revert: removed the start from Hardcover')
  }
  for (const link of links)
    if (finiteOrNull(link.providerUserBookId) === entryId) await setBookProviderUserBookId(link.bookKey, null)
  return 'sent'
}

/** A book that has left the library can't be matched any more, but its match holds. */
async function findLink(
  token: string,
  bookKey: string,
  entry: MatchableEntry | null,
): Promise<BookProviderLink | null> {
  if (!entry) return existingLink([bookKey])
  const match = await matchEntry(token, entry)
  return match.kind === 'matched' ? match.link : null
}

/** Matches the book once more if Hardcover has deleted the one that it was matched with. Null when there is no match. */
async function findEntry(
  token: string,
  bookKey: string,
  book: MatchableEntry | null,
  mayMatchAgain = true,
): Promise<Omit<Target, 'token' | 'bookKey'> | null> {
  const link = await findLink(token, bookKey, book)
  if (!link) return null
  const found = await findLinkedUserBook(token, link)
  if (!found.isGone) return { ...found, editionId: finiteOrNull(link.providerEditionId) ?? undefined }
  await forgetMatches(link)
  return mayMatchAgain ? findEntry(token, bookKey, book, false) : null
}

/** Sends one queued change. Can be repeated safely, because it looks for an existing entry first. */
export async function sendChange(token: string, row: ProviderOutboxRow): Promise<SendResult> {
  const { kind, bookKey, bookUuid } = row
  if (kind === 'remove') return { outcome: 'dropped' }
  const entry = await loadMatchableEntry(bookUuid)
  // The key of an imported book is that of a copy from which it was unlinked
  if (!entry && (await getBookKeyFields(bookUuid)))
    return { outcome: isWritten(kind) ? 'blocked' : 'dropped' }
  if (kind === 'revert') return { outcome: await sendRevert(token, entry?.keys ?? [bookKey]) }
  const found = await findEntry(token, bookKey, entry)
  if (!found) return { outcome: 'blocked' }

  const target = { token, bookKey, ...found }
  const change = await asOfNow(row, target.entry)
  if (!change) return { outcome: 'dropped' }
  if (change.kind === 'progress')
    return { outcome: 'sent', rateLimit: await sendProgress(target, change.payload) }
  const fields = fieldsFor(change, target)
  return fields
    ? { outcome: 'sent', rateLimit: (await saveEntry(target, fields)).rateLimit }
    : { outcome: 'dropped' }
}
