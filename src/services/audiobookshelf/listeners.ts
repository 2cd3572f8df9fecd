import { startSyncListener } from '#app/features/sources/source-sync.ts'
import { absSyncRequested } from '#app/store/actions.ts'
import { runAbsSync } from './sync-endpoints.ts'

export const startAudiobookshelfListeners = (): void =>
  startSyncListener('ABS', 'audiobookshelf_manual', absSyncRequested, runAbsSync)
