import type { OpenMode } from '#app/features/library/action-model.ts'
import type { DownloadItem, ModeDownload } from '#app/features/library/open-targets.ts'
import type { BookState } from './book-state.ts'

/** Returns which main buttons to show. `ownLabel` is the label for the book's own formats. */
export function planPrimaryActions(state: BookState, ownLabel: string | null) {
  const { readOpenFormat, listenOpenFormat, primaryMode, siblings, readDownload, listenDownload } = state
  const showDualModeActions = !!(readOpenFormat ?? siblings.read) && !!(listenOpenFormat ?? siblings.listen)
  const prefersLinked = !primaryMode || (primaryMode === 'listen' && siblings.listenOverridesOwn)
  const listensToLinked = !showDualModeActions && prefersLinked && !!siblings.listen
  const hasText = !!(readOpenFormat ?? siblings.read) || readDownload.kind !== 'here'
  const listens = listensToLinked || primaryMode === 'listen' || (!primaryMode && !hasText)
  const fallbackLabel = hasText ? 'Read' : listenDownload.kind !== 'here' ? 'Listen' : null
  return {
    showDualModeActions,
    primaryActionLabel: listensToLinked ? 'Start Listening' : (ownLabel ?? fallbackLabel),
    primaryActionHasPlayIcon: !showDualModeActions && (primaryMode === 'listen' || listensToLinked),
    primaryPressMode: listens ? ('listen' as const) : ('read' as const),
    primaryDownload: listens ? listenDownload : readDownload,
  }
}

export const dualActionLabels = ({ isAudioPlaying }: { isAudioPlaying: boolean }) => ({
  read: 'Read',
  listen: isAudioPlaying ? 'Pause' : 'Listen',
})

/** Returns what a press on Read or Listen does: open now or after the download, and what to download. */
export function planPress(mode: OpenMode, state: BookState): { open: 'now' | 'later'; fetch?: DownloadItem } {
  const { readOpenFormat, readDownload, siblings } = state
  const download = mode === 'read' ? readDownload : state.listenDownload
  if (download.kind === 'here') {
    // The text is downloaded with the audio, so that the listener can switch to it
    const wantsEbook =
      mode === 'listen' &&
      readDownload.kind === 'needs' &&
      readDownload.item.format === 'ebook' &&
      readDownload.item.onServer
    return wantsEbook ? { open: 'now', fetch: readDownload.item } : { open: 'now' }
  }
  // The reader downloads an ebook itself, and shows the progress
  if (download.kind === 'busy')
    return { open: mode === 'read' && readOpenFormat === 'ebook' ? 'now' : 'later' }
  return download.item.format === 'ebook' && download.item.onServer && (readOpenFormat ?? siblings.read)
    ? { open: 'now' }
    : { open: 'later', fetch: download.item }
}

/**
 * Decides what happens after a press that waits for its download. If the download ran and is still necessary, it has
 * failed.
 */
export function pendingOpenStep(download: ModeDownload, seenRunning: boolean): 'wait' | 'open' | 'drop' {
  if (download.kind === 'here') return 'open'
  return download.kind === 'needs' && seenRunning ? 'drop' : 'wait'
}
