import { errorText } from '#app/lib/error-text.ts'
import { logger } from '#app/core/logging/logger.ts'
import { changePreference } from '#app/database/preferences.ts'

/* What the cloud sync must hear of link changes. A plain table write won't do: automatic links aren't pushed. */

const listeners = new Set<() => void>()

/** Calls the listener after each link change that a person made. Returns the function that stops it. */
export function onLinkPushRequested(listener: () => void): () => void {
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
  }
}

export function scheduleLinkPush(): void {
  for (const listener of listeners)
    try {
      listener()
    } catch {
      // the change is stored, and the next sync pass finds it
    }
}

/** Notes a removal, which the tables can't show, and asks for a push. */
export async function recordOutbox(
  preference: 'icloudLinkVetoRemovals' | 'icloudLinkTombstones',
  key: string,
): Promise<void> {
  try {
    await changePreference(preference, (notes) => ({ ...notes, [key]: Date.now() }))
  } catch (error) {
    logger.warn(`[book-links] could not record ${preference}`)
    logger.warn(errorText(error))
  }
  scheduleLinkPush()
}
