import { logger } from '#app/core/logging/logger.ts'
import { getOpenText } from '#app/features/playback/selectors.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { mediaSessionExited, sourceSynced } from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'
import { LOG_PREFIX, staleWhileOpen } from './open-books.ts'

const REOPEN_WINDOW_MS = 3000

export function startPatreonListeners(): void {
  onAction(sourceSynced, async ({ payload: { serverUuid, provider } }, { dispatch }) => {
    if (provider !== 'patreon_manual') return
    try {
      await (await import('./post-sync.ts')).syncPatreonPosts(serverUuid, dispatch)
    } catch (error) {
      logger.error(`${LOG_PREFIX} failed: ${syncErrorMessage(error)}`)
    }
  })

  onAction(mediaSessionExited, async ({ payload: { bookUuid } }, { condition, dispatch }) => {
    if (!staleWhileOpen.has(bookUuid)) return
    if (await condition((_, state) => getOpenText(state) === bookUuid, REOPEN_WINDOW_MS)) return
    try {
      await (await import('./post-sync.ts')).refreshClosedBook(bookUuid, dispatch)
    } catch (error) {
      logger.warn(`${LOG_PREFIX} could not refresh ${bookUuid}: ${syncErrorMessage(error)}`)
    }
  })
}
