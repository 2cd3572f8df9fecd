import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { requestNotificationOptIn } from '#app/features/notifications/opt-in.ts'
import { showAlert, showTextPrompt } from '#app/platform/display/dialogs.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import { royalRoadEndpoints } from './endpoints.ts'

const { followRoyalRoadFiction } = royalRoadEndpoints.endpoints

/** Asks for the link of a story, follows it and opens its page. */
export function useFollowRoyalRoadPrompt() {
  const { tabPush } = useTabRouter()
  const dispatch = useAppDispatch()
  return async (): Promise<void> => {
    const link = await showTextPrompt({
      title: 'Follow a Story',
      message: "Paste the story's Royal Road link.",
      keyboard: 'url',
      confirm: 'Follow',
    })
    if (!link?.trim()) return
    const { data, error } = await dispatch(followRoyalRoadFiction.initiate(link.trim(), { track: false }))
    if (data) {
      tabPush(`royal-road-fiction/${data.fictionId}`)
      void requestNotificationOptIn()
    } else
      await showAlert(
        "Couldn't Follow",
        error && 'error' in error ? error.error : 'Royal Road could not be reached.',
      )
  }
}
