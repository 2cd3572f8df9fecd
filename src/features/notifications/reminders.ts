import { logger } from '#app/core/logging/logger.ts'
import type { GlobalPreferences } from '#app/core/preferences/default-preferences.ts'
import { createSerializer } from '#app/lib/async/serialized.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import { twoDigits } from '#app/lib/text/format.ts'
import {
  cancelAllScheduledNotifications,
  hasNotificationPermission,
  type ReminderTrigger,
  scheduleWeeklyNotification,
} from './local-notifications.ts'

export type Reminders = GlobalPreferences['notifications']['reminders']

const WEEKDAYS = [1, 2, 3, 4, 5, 6, 7]

const reminderTriggers = ({ enabled, weekdays, hour, minute }: Reminders): ReminderTrigger[] =>
  WEEKDAYS.filter((weekday) => enabled && weekdays.includes(weekday)).map((weekday) => ({
    weekday,
    hour,
    minute,
  }))

export const reminderTimeLabel = ({ hour, minute }: Pick<Reminders, 'hour' | 'minute'>): string =>
  `${hour % 12 || 12}:${twoDigits(minute)} ${hour < 12 ? 'AM' : 'PM'}`

async function reschedule(reminders: Reminders): Promise<void> {
  await cancelAllScheduledNotifications()
  const triggers = reminderTriggers(reminders)
  if (!triggers.length || !(await hasNotificationPermission())) return
  for (const trigger of triggers)
    await scheduleWeeklyNotification({
      title: 'Time to read',
      body: 'Pick up where you left off.',
      data: { type: 'reminder' },
      ...trigger,
    })
  logger.info(
    `[notifications] scheduled ${triggers.length} reading reminder(s) at ${reminders.hour}:${twoDigits(reminders.minute)}`,
  )
}

const inTurn = createSerializer()

/** Schedules the reminders again. Calls run one after another, so the last one decides. Never rejects. */
export const rescheduleReadingReminders = (reminders: Reminders): Promise<void> =>
  inTurn('reminders', () => reschedule(reminders)).catch((error: unknown) =>
    logger.error(`[notifications] failed to reschedule reminders: ${errorText(error)}`),
  )
