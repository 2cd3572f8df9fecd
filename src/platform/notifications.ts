export const notificationsPermitted = (): boolean => globalThis.Notification?.permission === 'granted'
