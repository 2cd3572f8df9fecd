import { showAlert } from '#app/platform/display/dialogs.ts'
import { requestNotifications } from '#app/platform/notifications.ts'

/** For whatever tells the reader of something later. Gives whether it may. */
export async function requestNotificationOptIn(): Promise<boolean> {
  const answer = await requestNotifications()
  // a browser lets no page open its settings
  if (answer === 'denied')
    void showAlert(
      'Notifications are off',
      'Turn on notifications for Lectern Voduro in Settings to get new-book alerts.',
    )
  return answer === 'granted'
}
