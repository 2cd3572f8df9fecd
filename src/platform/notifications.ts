import { once } from 'es-toolkit/function'
import { createListeners } from '#app/lib/async/listeners.ts'
import { onDeviceEvent } from './bridge/device.ts'
import { randomUUID } from './random.ts'

/* The browser's own notifications. Scheduled ones fire only while the page is open. */

export type NotificationPermissions = { granted: boolean; canAskAgain: boolean }
export type NotificationResponse = { identifier: string; data: unknown }

/** Timers stand still while the computer sleeps, so the clock is read again at least this often. */
const CLOCK_CHECK_MS = 30_000
/** A reminder that was slept through for longer is skipped. */
const MAX_LATENESS_MS = 3_600_000

const listeners = createListeners<[NotificationResponse]>()
const timers = new Map<symbol, ReturnType<typeof setTimeout>>()
let lastResponse: NotificationResponse | null = null

const permissionsOf = (permission: NotificationPermission): NotificationPermissions => ({
  granted: permission === 'granted',
  canAskAgain: permission !== 'denied',
})

/** The first such local time after `now`. Weekday 1 is Sunday. */
function nextWeeklyTime(now: number, weekday: number, hour: number, minute: number): number {
  const today = new Date(now)
  const inDays = (days: number) =>
    new Date(today.getFullYear(), today.getMonth(), today.getDate() + days, hour, minute).getTime()
  const days = (weekday - 1 - today.getDay() + 7) % 7
  return inDays(days) > now ? inDays(days) : inDays(days + 7)
}

function show(title: string, body: string, data: string): void {
  const notification = new Notification(title, { body, icon: '/icon.svg' })
  const response: NotificationResponse = { identifier: randomUUID(), data: JSON.parse(data) }
  notification.addEventListener('click', () => {
    globalThis.focus?.()
    notification.close()
    lastResponse = response
    listeners.call(response)
  })
}

async function cancelAllScheduled(): Promise<void> {
  for (const timer of timers.values()) clearTimeout(timer)
  timers.clear()
}
/** The other window reminds, and maybe at other times. */
const cancelWhenGone = once(() => onDeviceEvent('deviceGone', cancelAllScheduled))

const browserNotifications = {
  getPermissions: async () => permissionsOf(Notification.permission),
  requestPermissions: async () => permissionsOf(await Notification.requestPermission()),
  // The category isn't used as the tag: a notification would replace an unread one about another book
  postNotification: async (title: string, body: string, data: string, _category: string | null) =>
    show(title, body, data),
  async scheduleWeeklyNotification(
    title: string,
    body: string,
    data: string,
    ...time: [weekday: number, hour: number, minute: number]
  ): Promise<void> {
    cancelWhenGone()
    const id = Symbol(title)
    let due = nextWeeklyTime(Date.now(), ...time)
    const check = () => {
      const now = Date.now()
      const lateness = now - due
      due = nextWeeklyTime(now, ...time)
      timers.set(id, setTimeout(check, Math.min(due - now, CLOCK_CHECK_MS)))
      if (lateness >= 0 && lateness < MAX_LATENESS_MS) show(title, body, data)
    }
    check()
  },
  cancelAllScheduled,
  getLastNotificationResponse: async () => lastResponse,
  addListener(_event: 'onNotificationResponse', listener: (response: NotificationResponse) => void) {
    return { remove: listeners.add(listener) }
  },
}

/** Undefined in a browser without notifications. */
export const localNotifications = () => ('Notification' in globalThis ? browserNotifications : undefined)

/** A browser lets no page open its settings, by either way. */
export const systemSettings = {
  openSettings: (): Promise<void> => Promise.reject(new Error('No settings page to open')),
  openURL: (url: string): Promise<void> => Promise.reject(new Error(`Nothing opens ${url}`)),
  way: {
    title: 'Allow Notifications',
    directions:
      'Open the site settings from the icon at the start of the address bar, and allow notifications there.',
  } as { title: string; directions: string } | null,
}
