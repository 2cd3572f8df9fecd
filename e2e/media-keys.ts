import type { Page } from 'playwright-core'

/** Records the handlers that the page registers for media keys. */
export function recordMediaKeys() {
  const keys: Record<string, unknown> = {}
  Object.assign(globalThis, { mediaKeys: keys })
  navigator.mediaSession.setActionHandler = (action, handler) => void (keys[action] = handler)
}
export const pressMediaKey = (page: Page, action: MediaSessionAction, seekTime?: number) =>
  page.evaluate((details) => mediaKeys[details.action]!(details), { action, seekTime })
