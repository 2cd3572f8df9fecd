import { startSyncListener } from '#app/features/sources/source-sync.ts'
import { absSyncInProgress } from '#app/features/sources/syncs-in-progress.ts'
import { absSyncRequested } from '#app/store/actions.ts'
import { runAbsSync } from './sync-endpoints.ts'

export const startAudiobookshelfListeners = (): void =>
  startSyncListener('ABS', 'audiobookshelf_manual', absSyncRequested, absSyncInProgress, runAbsSync)
