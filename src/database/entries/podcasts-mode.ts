import { getPreferences } from '#app/database/preferences.ts'

let podcasts = false
/** Whether the library shows podcasts. They stay stored while it doesn't. */
export const podcastsShown = (): boolean => podcasts
export const setPodcastsMode = (on: boolean): void => {
  podcasts = on
}

export async function refreshPodcastsMode(): Promise<boolean> {
  podcasts = await getPreferences().then(
    (preferences) => preferences.podcasts.enabled,
    // Rather show a podcast than hide one by mistake
    () => true,
  )
  return podcasts
}
