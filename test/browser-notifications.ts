import { vi } from 'vitest'

/** Installs the browser's `Notification`, which Node lacks. Returns "title: body" of each notification. */
export function installNotifications(permission: NotificationPermission = 'granted'): string[] {
  const shown: string[] = []
  vi.stubGlobal(
    'Notification',
    class extends EventTarget {
      static permission = permission
      static requestPermission = async () => permission
      constructor(title: string, { body }: NotificationOptions) {
        super()
        shown.push(`${title}: ${body}`)
      }
    },
  )
  return shown
}
