import { useEffect, useRef, useState } from 'react'
import { TTS_GENERATION_ENABLED } from '#app/core/build-flags.ts'
import {
  alertRemoveDownloadFailed,
  confirmDestructive,
  deletionConfirmation,
  withEpisodeWarning,
  withRecordingWarning,
} from '#app/features/book-menu/confirmations.ts'
import { useDownloadStarter } from '#app/features/book-menu/use-download-starter.ts'
import { bookDownloadEndpoints } from '#app/features/downloads/endpoints.ts'
import { startNarrationGeneration } from '#app/features/narration/requests.ts'
import { countOf } from '#app/lib/text/format.ts'
import { showAlert, showConfirmation } from '#app/platform/display/dialogs.ts'
import { ttsGenerationCancelRequested } from '#app/store/actions.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import type { AppDispatch } from '#app/store/types.ts'
import {
  bookOfRow,
  deletesForGood,
  type DownloadListRow,
  type DownloadRemovalAction,
  downloadRemovalActions,
  downloadRemovalConfirmation,
  formatLabel,
} from './row-model.ts'

/** Returns whether it worked. */
async function runStep(dispatch: AppDispatch, step: DownloadRemovalAction, batch: boolean): Promise<boolean> {
  const { cancelDownload, deleteBook } = bookDownloadEndpoints.endpoints
  const { kind, bookUuid, format, deleteRecord } = step
  if (kind === 'narration') return Boolean(dispatch(ttsGenerationCancelRequested({ bookUuid })))
  const { error } = await (kind === 'cancel'
    ? dispatch(cancelDownload.initiate({ bookUuid, format, batch }))
    : dispatch(deleteBook.initiate({ bookUuid, format, deleteRecord, batch })))
  return !error
}

/** Returns the keys of the rows that could not be removed. */
async function removeRows(dispatch: AppDispatch, rows: readonly DownloadListRow[]): Promise<Set<string>> {
  const steps = downloadRemovalActions(rows)
  const batch = steps.length > 1
  const failed: string[] = []
  for (const step of steps) if (!(await runStep(dispatch, step, batch))) failed.push(...step.keys)
  if (batch) await dispatch(bookDownloadEndpoints.endpoints.finishDownloadRemovals.initiate())
  return new Set(failed)
}

const confirmOne = async (row: DownloadListRow) =>
  confirmDestructive(
    deletionConfirmation(bookOfRow(row), row.bookUuid, row.format) ?? {
      title: 'Remove download',
      message: await withEpisodeWarning(
        withRecordingWarning(
          `Remove the ${formatLabel(row).toLowerCase()} of "${row.title}" from this device?`,
          !!row.losesRecording,
        ),
        [row.bookUuid],
      ),
      confirmText: 'Remove',
    },
  )

/** Retrying and removing, for the rows that a screen shows now. `busy` is true during an action on many. */
export function useDownloadActions(shown: readonly DownloadListRow[]) {
  const dispatch = useAppDispatch()
  const startDownload = useDownloadStarter()
  const [busy, setBusy] = useState(false)
  const latest = useRef(shown)
  useEffect(() => {
    latest.current = shown
  }, [shown])

  async function retryRow({ bookUuid, format, narration }: DownloadListRow) {
    // Whoever wanted to keep the book has said so with the first request
    if (!narration) return startDownload({ bookUuid, format, origin: 'needed' })
    await startNarrationGeneration(bookUuid, dispatch)
    return true
  }

  /** Stops at the first refusal: the user has been told why, and the others would be refused too. */
  async function retryRows(rows: readonly DownloadListRow[]): Promise<void> {
    if (busy) return
    setBusy(true)
    let threw = false
    for (const row of rows)
      try {
        if (!(await retryRow(row))) break
      } catch {
        threw = true
      }
    setBusy(false)
    if (threw) await showAlert('Some downloads could not restart', 'Try the affected downloads again.')
  }

  async function confirmRemoval(
    rows: readonly DownloadListRow[],
    title: string,
    onDone?: (failedKeys: Set<string>) => void,
  ): Promise<void> {
    if (busy || !rows.length) return
    const shows = rows.filter(({ isPodcast, serverUuid }) => isPodcast && serverUuid)
    const question = await withEpisodeWarning(
      downloadRemovalConfirmation(rows),
      shows.map(({ bookUuid }) => bookUuid),
    )
    if (!(await showConfirmation(title, question, `Remove ${rows.length}`, { destructive: true }))) return
    // Downloads may have finished while the question was open
    const asked = new Map(rows.map(({ key, status }) => [key, status]))
    const fresh = latest.current.filter(({ key }) => asked.has(key))
    if (fresh.some((row) => deletesForGood(row) && asked.get(row.key) !== 'DOWNLOADED')) {
      await showAlert(
        'Downloads changed',
        'An imported book finished downloading while confirmation was open. Review it and confirm again before deleting its library entry.',
      )
      return
    }
    setBusy(true)
    const failed = await removeRows(dispatch, fresh).finally(() => setBusy(false))
    onDone?.(failed)
    if (failed.size)
      await showAlert(
        'Some downloads could not be removed',
        `${countOf(failed.size, 'item')} could not be removed. The rest are gone; try these again.`,
      )
  }

  async function removeRow(row: DownloadListRow): Promise<void> {
    const downloaded = row.status === 'DOWNLOADED'
    if (downloaded && !(await confirmOne(row))) return
    const failed = await removeRows(dispatch, [row])
    if (downloaded && failed.size) alertRemoveDownloadFailed()
  }

  return { busy, retryRow, retryRows, confirmRemoval, removeRow }
}
export type DownloadActions = ReturnType<typeof useDownloadActions>

export const canRetry = (row: DownloadListRow): boolean =>
  row.status === 'ERROR' && (!row.narration || TTS_GENERATION_ENABLED)
