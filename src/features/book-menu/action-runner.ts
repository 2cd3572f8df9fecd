import { logger } from '#app/core/logging/logger.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { isDownloadActive } from '#app/features/library/download-status.ts'
import { getFormatLabel, isBookFormat } from '#app/features/library/format-texts.ts'
import { getProgressionLocator } from '#app/features/library/progression-locator.ts'
import { buildBookShareLink } from '#app/features/navigation/share-links.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { showConfirmation } from '#app/platform/display/dialogs.ts'
import { shareLink } from '#app/platform/share.ts'
import {
  deletionConfirmation,
  removalLosesRecording,
  showDestructiveConfirmation,
  withEpisodeWarning,
  withRecordingWarning,
} from './confirmations.ts'
import type { BookMenuAction } from './menu-model.ts'

export type LocatorInputs = Parameters<typeof getProgressionLocator>[1]
/** The actions that are the same wherever the menu is opened. */
type SharedAction = 'share-book' | 'mark-finished' | 'reset-progress'
/** The actions that the place where the menu is opened performs: it knows what to show next. */
type LocalAction = 'book-details' | 'read-book' | 'listen-book' | 'create-narration'
export type BuiltInHandlers = Record<Exclude<BookMenuAction, SharedAction | LocalAction>, () => void>
export type ActionHandlers = Readonly<Partial<Record<BookMenuAction, () => void>>>
/** The lists that are synced with a shelf of the linked reading account. */
export type TrackingRemoval = {
  providerName: string
  isMapped: (listUuid: string) => boolean
  mappedStateName: (listUuid: string) => string | null | undefined
}
type Membership = { bookUuid: string; listUuid: string }

export type BookActionRunnerInputs = {
  book: EntryBook
  downloadedFormats: readonly BookFormat[]
  statuses: readonly { uuid: string; name: string }[]
  locatorInputs: LocatorInputs
  logPrefix: string
  onDownload: (bookUuid: string, format: BookFormat) => void
  onCancelDownload: (bookUuid: string, format: BookFormat) => void
  onDeleteDownload: (bookUuid: string, format: BookFormat) => void
  onOpenVersion?: (bookUuid: string) => void
  onLinkVersion?: () => void
  onUnlinkVersion?: () => void
  trackingRemoval?: TrackingRemoval | null
  onTrackingState?: (role: string) => void
  onTrackingSettings?: () => void
  /** Called when sharing has copied the link because there is no share sheet. */
  onLinkCopied?: () => void
  /** Stores both values or neither. */
  updateStatus: (statusUuid: string, place: Locator) => Promise<unknown>
  setEntryProgress: (locator: Locator) => Promise<unknown>
  /** For a podcast: marks all its episodes. */
  setEpisodesPlayed?: (played: boolean) => Promise<unknown>
  addBookToList: (membership: Membership) => unknown
  removeBookFromList: (membership: Membership) => unknown
  /** Handlers by action key, for the actions that the runner doesn't perform itself. */
  handlers: ActionHandlers
}

const DOWNLOAD_KEY = /^download:(\w+)(?:@([^:]+):(download|remove|cancel))?$/

/**
 * Returns a function that runs the actions of a book's menu by their keys. It has no state; all effects go through the
 * callbacks.
 */
export function createBookActionRunner(inputs: BookActionRunnerInputs): (actionKey: string) => void {
  const { book, logPrefix } = inputs
  const bookUuid = book.uuid

  /** The book's current state may differ from the one when the menu was built. */
  function ownDownloadAction(format: BookFormat) {
    if (isDownloadActive(book[format]?.downloadStatus)) return 'cancel'
    return inputs.downloadedFormats.includes(format) ? 'remove' : 'download'
  }

  async function runDownloadKey(actionKey: string) {
    const [, format, holder = bookUuid, asked] = DOWNLOAD_KEY.exec(actionKey) ?? []
    if (!isBookFormat(format))
      return logger.warn(`${logPrefix} unknown download actionKey`, { actionKey, bookUuid })
    const isOwn = holder === bookUuid
    const replacesRecording =
      asked === 'download' && format === 'readaloud' && book.readaloud?.generated === 'true'
    const action = isOwn && !replacesRecording ? ownDownloadAction(format) : asked
    if (action === 'download') return inputs.onDownload(holder, format)
    if (action === 'cancel') return inputs.onCancelDownload(holder, format)
    // The menu then offers to remove that one, as if nothing had happened
    const hasOther = book.sources.some(
      (copy) => copy.bookUuid !== holder && copy[`${format}DownloadStatus`] === 'DOWNLOADED',
    )
    const question = withRecordingWarning(
      isOwn
        ? `Are you sure you want to remove the ${format} from "${book.title}"?`
        : `Remove the ${format} of "${book.title}" from this device? It stays on its server.`,
      removalLosesRecording(book, holder, format),
    )
    const warned = book.podcast ? await withEpisodeWarning(question, [holder]) : question
    const texts = deletionConfirmation(book, holder, format) ?? {
      title: `Remove ${getFormatLabel(format)}`,
      message: hasOther ? `${warned} The other ${format} stays on this device.` : warned,
    }
    await showDestructiveConfirmation('removeDownload', () => inputs.onDeleteDownload(holder, format), texts)
  }

  async function toggleList(listUuid: string) {
    const membership = { bookUuid, listUuid }
    if (!book.lists.some(({ uuid }) => uuid === listUuid)) return inputs.addBookToList(membership)
    const tracking = inputs.trackingRemoval
    const confirmed =
      !tracking?.isMapped(listUuid) ||
      (await showConfirmation(
        'Remove from linked list?',
        `This list is linked to ${tracking.mappedStateName(listUuid) ?? 'that state'} on ${tracking.providerName}. Removing it here changes this list only. Remote deletion is temporarily paused to protect ratings, reviews and reading history; the ${tracking.providerName} entry will be kept.`,
        'Remove',
        { destructive: true },
      ))
    return confirmed && inputs.removeBookFromList(membership)
  }

  async function setProgression(progression: 0 | 1, statusName: string) {
    const status = inputs.statuses.find(({ name }) => name.toLowerCase() === statusName)
    const locator = getProgressionLocator(progression, inputs.locatorInputs)
    try {
      if (book.podcast) await inputs.setEpisodesPlayed?.(progression === 1)
      if (status) await inputs.updateStatus(status.uuid, locator)
      else {
        logger.warn(`${logPrefix} no status found for progression update`, { bookUuid, progression })
        await inputs.setEntryProgress(locator)
      }
    } catch (error) {
      logger.warn(`${logPrefix} ${status ? 'updateStatus' : 'setEntryPosition'} failed`, {
        bookUuid,
        error: errorText(error),
      })
    }
  }

  async function share() {
    try {
      const outcome = await shareLink({
        message: `Check out "${book.title}" on Lectern Voduro`,
        url: buildBookShareLink(book),
      })
      if (outcome === 'copied') inputs.onLinkCopied?.()
    } catch (error) {
      logger.warn(`${logPrefix} share sheet failed: ${errorText(error)}`)
    }
  }

  /** The first matching prefix is used, and its function gets the rest of the key. */
  const byPrefix: [prefix: string, run: ((rest: string) => unknown) | undefined][] = [
    ['download:', (rest) => runDownloadKey(`download:${rest}`)],
    ['version:open@', inputs.onOpenVersion],
    ['version:', undefined],
    ['tracking:state:', inputs.onTrackingState],
    ['list:', toggleList],
  ]
  const shared: Record<SharedAction, () => unknown> = {
    'share-book': share,
    'mark-finished': () => showDestructiveConfirmation('markFinished', () => setProgression(1, 'completed')),
    'reset-progress': () => showDestructiveConfirmation('resetProgress', () => setProgression(0, 'unread')),
  }
  const byKey = new Map<string, (() => unknown) | undefined>([
    ...Object.entries(shared),
    ['version:link', inputs.onLinkVersion],
    ['version:unlink', inputs.onUnlinkVersion],
    ['tracking:settings', inputs.onTrackingSettings],
    ['downloads-unavailable', undefined],
  ])

  return (actionKey) => {
    const family = byPrefix.find(([prefix]) => actionKey.startsWith(prefix))
    const handler = (inputs.handlers as Record<string, (() => void) | undefined>)[actionKey]
    if (byKey.has(actionKey)) byKey.get(actionKey)?.()
    else if (family) family[1]?.(actionKey.slice(family[0].length))
    else if (handler) handler()
    else logger.warn(`${logPrefix} unhandled menu action`, { actionKey, bookUuid })
  }
}
