import {
  localNotifications,
  type NotificationPermissions,
  type NotificationResponse,
} from '#app/platform/notifications.ts'

/* On platforms without notifications, nothing is shown and the permission is always denied. */

/** Stored in a notification. Determines what a tap on it opens. */
export type NotificationType =
  | 'newBook'
  | 'readaloudReady'
  | 'serials'
  | 'bookOrbitRequests'
  | 'bookOrbitMyRequests'
  | 'reminder'
type NotificationData = {
  type: NotificationType
  bookUuid?: string
  serverUuid?: string
  route?: string
}
type Content = { title: string; body: string; data: NotificationData }
export type LocalNotification = Content & { categoryIdentifier?: string }
export type ReminderTrigger = { weekday: number; hour: number; minute: number }
/** "blocked" means that only the system's settings can allow notifications now. */
export type PermissionOutcome = 'granted' | 'blocked' | 'denied-can-retry'

const UNAVAILABLE: NotificationPermissions = { granted: false, canAskAgain: false }

export const getNotificationPermissions = async () =>
  (await localNotifications()?.getPermissions()) ?? UNAVAILABLE
const requestNotificationPermissions = async () =>
  (await localNotifications()?.requestPermissions()) ?? UNAVAILABLE
export const hasNotificationPermission = async () => (await getNotificationPermissions()).granted

/** Asks for the permission if the system still allows that. */
export async function ensureNotificationPermissionOutcome(): Promise<PermissionOutcome> {
  const current = await getNotificationPermissions()
  const { granted, canAskAgain } =
    !current.granted && current.canAskAgain ? await requestNotificationPermissions() : current
  if (granted) return 'granted'
  return canAskAgain ? 'denied-can-retry' : 'blocked'
}

export const postNotification = async ({ title, body, data, categoryIdentifier }: LocalNotification) =>
  localNotifications()?.postNotification(title, body, JSON.stringify(data), categoryIdentifier ?? null)

export const scheduleWeeklyNotification = async ({
  title,
  body,
  data,
  weekday,
  hour,
  minute,
}: Content & ReminderTrigger) =>
  localNotifications()?.scheduleWeeklyNotification(title, body, JSON.stringify(data), weekday, hour, minute)

export const cancelAllScheduledNotifications = async () => localNotifications()?.cancelAllScheduled()

export const getLastNotificationResponse = async () =>
  (await localNotifications()?.getLastNotificationResponse()) ?? null

export const addNotificationResponseListener = (listener: (response: NotificationResponse) => void) =>
  localNotifications()?.addListener('onNotificationResponse', listener) ?? { remove() {} }
