import { addColumns, dropColumns, type Handle } from '#app/database/migrations/statements.ts'

export const notificationSubscriptionFormatUp = (db: Handle) =>
  addColumns(db, 'notification_subscription', { format: 'text' })
export const notificationSubscriptionFormatDown = (db: Handle) =>
  dropColumns(db, 'notification_subscription', 'format')
