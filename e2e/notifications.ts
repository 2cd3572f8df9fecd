import type { Page } from 'playwright-core'

declare function onNotification(title: string): void

/** Allows notifications, and returns the titles of those shown from now on, across reloads. */
export async function recordNotifications(page: Page): Promise<string[]> {
  const titles: string[] = []
  const record = () => {
    globalThis.Notification = class extends Notification {
      constructor(title: string, options?: NotificationOptions) {
        super(title, options)
        onNotification(title)
      }
    }
  }
  await page.context().grantPermissions(['notifications'])
  await page.exposeFunction('onNotification', (title: string) => titles.push(title))
  await page.addInitScript(record)
  await page.evaluate(record)
  return titles
}
