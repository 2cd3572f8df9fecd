import { getPreferences } from '#app/database/preferences.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { systemSettings } from '#app/platform/notifications.ts'
import { ensureNotificationPermissionOutcome } from './local-notifications.ts'
import { rescheduleReadingReminders } from './reminders.ts'

const SETTINGS_FALLBACK_URL = 'app-settings:'
const SETTINGS_FAILED_TITLE = "Couldn't open Settings"
const SETTINGS_FAILED_MESSAGE = 'Open the Settings app and tap Lectern Voduro.'

async function openAppSettingsWith(system: {
  openSettings: () => Promise<unknown>
  openURL: (url: string) => Promise<unknown>
  alert: (title: string, message: string) => void
}): Promise<boolean> {
  try {
    await system.openSettings().catch(() => system.openURL(SETTINGS_FALLBACK_URL))
    return true
  } catch {
    system.alert(SETTINGS_FAILED_TITLE, SETTINGS_FAILED_MESSAGE)
    return false
  }
}

/** Opens the app's page in the system's settings. In a browser, which has none, shows the way to what the user wants. */
export async function openAppSettings(way = systemSettings.way): Promise<boolean> {
  if (!way) return openAppSettingsWith({ ...systemSettings, alert: (...texts) => void showAlert(...texts) })
  void showAlert(way.title, way.directions)
  return false
}

/** What the user is switching on. The alert about blocked notifications names it. */
export type NotificationKind = 'new-book alerts' | 'reading reminders'

/** Asks for the permission. Call it before switching on any notification. Returns whether notifications are allowed. */
export async function requestNotificationOptIn(
  wanted: NotificationKind = 'new-book alerts',
): Promise<boolean> {
  const outcome = await ensureNotificationPermissionOutcome()
  if (outcome === 'blocked')
    void showAlert(
      'Notifications are off',
      `Turn on notifications for Lectern Voduro in Settings to get ${wanted}.`,
      [{ text: 'Not now', style: 'cancel' }, { text: 'Open Settings' }],
    ).then((answer) => answer === 'Open Settings' && openAppSettings())
  // Reminders that came from another device aren't scheduled without the permission
  if (outcome === 'granted')
    await rescheduleReadingReminders((await getPreferences()).notifications.reminders)
  return outcome === 'granted'
}
