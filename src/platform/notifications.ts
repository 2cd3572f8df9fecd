export const notificationsPermitted = (): boolean => globalThis.Notification?.permission === 'granted'

/** Asks the reader, unless that question was answered before. "default": it was only put off. */
export const requestNotifications = async (): Promise<NotificationPermission> =>
  globalThis.Notification ? Notification.requestPermission() : 'denied'
