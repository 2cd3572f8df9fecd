import { sharedValue } from '#app/ui/shared-value.ts'

const arrived = sharedValue(false)

/** A link led here: the app shows what it names, and doesn't go back to the last book. */
export const markLaunchLinkArrived = (): void => arrived.set(true)
export const launchLinkArrived = (): boolean => arrived.read()
export const useLaunchLinkArrived = (): boolean => arrived.use()

/** The development build's launcher starts the app by an address of its own. */
export const isDevClientLaunchUrl = (url: string): boolean =>
  /^[a-z][a-z\d+.-]*:\/\/expo-development-client\b/i.test(url)
