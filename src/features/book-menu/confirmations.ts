import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { canProvide, removalOf, type RemovableBook } from '#app/features/library/downloaded-formats.ts'
import { pickHolder } from '#app/features/library/format-rows.ts'
import { countLastCopies } from '#app/features/podcasts/queries.ts'
import { countOf } from '#app/lib/text/format.ts'
import { showAlert, showConfirmation } from '#app/platform/display/dialogs.ts'

type Confirmation = { title: string; message: string; confirmText: string; cancelText?: string }

/** Resolves to true when the user chose the destructive button. */
export function confirmDestructive({
  title,
  message,
  confirmText,
  cancelText,
}: Confirmation): Promise<boolean> {
  return showConfirmation(title, message, confirmText, { destructive: true, cancel: cancelText })
}

const PRESETS = {
  removeDownload: {
    title: 'Remove download',
    message: 'This will remove downloaded files from this device.',
    confirmText: 'Remove',
  },
  resetProgress: {
    title: 'Mark as unread?',
    message: 'This sets your progress back to the beginning.',
    confirmText: 'OK',
  },
  markFinished: {
    title: 'Mark as finished?',
    message: 'This sets your progress to the end of the book.',
    confirmText: 'OK',
  },
} satisfies Record<string, Confirmation>

export async function showDestructiveConfirmation(
  kind: keyof typeof PRESETS,
  onConfirm: () => unknown,
  overrides: Partial<Confirmation> = {},
): Promise<void> {
  if (await confirmDestructive({ ...PRESETS[kind], ...overrides })) await onConfirm()
}

const RECORDING_GOES = 'The audio that was generated from it on this device is deleted, too.'
/** Adds what else goes: audio that was generated from an ebook can't be played without it. */
export const withRecordingWarning = (message: string, losesRecording: boolean): string =>
  losesRecording ? `${message} ${RECORDING_GOES}` : message
/** `what` names so many episodes that their server has deleted. */
export const cannotComeBack = (what: string, count: number): string =>
  `${what} can't be downloaded again: no server has ${count > 1 ? 'them' : 'it'} any more.`
/** Adds how many episodes of these shows can't be downloaded again, as their server has deleted them. */
export async function withEpisodeWarning(message: string, bookUuids: readonly string[]): Promise<string> {
  const count = await countLastCopies(bookUuids)
  return count ? `${message} ${cannotComeBack(countOf(count, 'downloaded episode'), count)}` : message
}
export const removalLosesRecording = (
  { sources }: Pick<EntryBook, 'sources'>,
  copyUuid: string,
  format: string,
): boolean =>
  format === 'ebook' &&
  sources.some((copy) => copy.bookUuid === copyUuid && copy.readaloudGenerated === 'true')

/** The question for a book that no server has: removing its files deletes the book. */
const deleteBookConfirmation = (title: string): Confirmation => ({
  title: 'Delete book',
  message: `"${title}" is only on this device. There's no server to restore it from. Deleting it removes the book and its files entirely.`,
  confirmText: 'Delete',
})

/** The question before a format that is only on this device is removed. Null if it can be downloaded again. */
export function deletionConfirmation(
  book: RemovableBook,
  copyUuid: string,
  format: BookFormat,
): Confirmation | null {
  const { title, sources } = book
  const removal = removalOf(book, copyUuid, format)
  if (removal === 'files') return null
  if (sources.length < 2) return deleteBookConfirmation(title)
  const what = removal === 'copy' ? 'this version and its files entirely' : `the ${format}'s files entirely`
  const message = withRecordingWarning(
    `This ${format} of "${title}" is only on this device. There's no server to restore it from. Deleting it removes ${what}.`,
    removalLosesRecording(book, copyUuid, format),
  )
  const others = sources.filter(({ bookUuid }) => bookUuid !== copyUuid)
  const next = pickHolder(others, format, book.uuid)
  return {
    title: `Delete ${format}`,
    message: next && canProvide(next, format) ? `${message} The other ${format} stays.` : message,
    confirmText: 'Delete',
  }
}

export const DELETE_NARRATION_CONFIRMATION: Confirmation = {
  title: 'Delete Generated Audio?',
  message: 'This deletes the generated audio for this book. You can generate it again later.',
  confirmText: 'Delete',
}
const CHAPTERS_STAY = 'The chapters that are done stay. You can generate the others later.'
/** `isStreamed` means that the finished chapters can be played already. */
export const cancelNarrationConfirmation = (jobStatus: string, isStreamed: boolean): Confirmation =>
  jobStatus === 'ERROR'
    ? {
        title: 'Discard Failed Audio?',
        message: isStreamed
          ? CHAPTERS_STAY
          : 'This deletes the audio that failed. You can generate it again later.',
        cancelText: 'Keep',
        confirmText: 'Discard',
      }
    : {
        title: 'Stop Generating Audio?',
        message: isStreamed
          ? CHAPTERS_STAY
          : 'This stops generating and deletes the work so far. You can generate it again later.',
        cancelText: 'Keep going',
        confirmText: 'Stop Generating',
      }

export function alertRemoveDownloadFailed(): void {
  void showAlert("Couldn't remove download", 'The files are still on this device. Try again.')
}

const UNLINK_PROMPT_TITLE = 'Unlink this version?'
const UNLINK_PROMPT_BUTTONS = [
  { text: 'Cancel', style: 'cancel', unlinks: false, stopsAsking: false },
  { text: 'Unlink', style: 'destructive', unlinks: true, stopsAsking: false },
  { text: "Unlink and Don't Remind Me", style: 'destructive', unlinks: true, stopsAsking: true },
] as const
type UnlinkCallbacks = { onUnlink: () => unknown; onStopAsking: () => unknown }

const shouldAskBeforeUnlinking = (askBeforeUnlinking: boolean | undefined): boolean =>
  askBeforeUnlinking !== false

function runUnlinkChoice(
  { unlinks, stopsAsking }: { unlinks: boolean; stopsAsking: boolean },
  { onUnlink, onStopAsking }: UnlinkCallbacks,
): void {
  if (stopsAsking) onStopAsking()
  if (unlinks) onUnlink()
}

/** Asks before a copy is unlinked, unless the user has switched that off. */
export async function confirmUnlinkVersion({
  askBeforeUnlinking,
  message,
  ...callbacks
}: UnlinkCallbacks & { askBeforeUnlinking: boolean | undefined; message: string }): Promise<void> {
  if (!shouldAskBeforeUnlinking(askBeforeUnlinking)) return void callbacks.onUnlink()
  const answer = await showAlert(UNLINK_PROMPT_TITLE, message, UNLINK_PROMPT_BUTTONS)
  const choice = UNLINK_PROMPT_BUTTONS.find(({ text }) => text === answer)
  if (choice) runUnlinkChoice(choice, callbacks)
}
