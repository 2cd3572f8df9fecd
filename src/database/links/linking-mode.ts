import { getPreferences } from '#app/database/preferences.ts'

let linking = false
/** Whether the copies of one book count as one entry. Links stay stored while they don't. */
export const linkingEnabled = (): boolean => linking
export const setLinkingMode = (on: boolean): void => {
  linking = on
}

export async function refreshLinkingMode(): Promise<boolean> {
  linking = await getPreferences().then(
    ({ autoLinkBooks }) => autoLinkBooks,
    () => false,
  )
  return linking
}
