import { sharedValue } from '#app/ui/hooks/shared-value.ts'

const arrived = sharedValue(false)

/** Call when a link opened the app: it then shows the link's page and doesn't return to the last book. */
export const markLaunchLinkArrived = (): void => arrived.set(true)
export const launchLinkArrived = (): boolean => arrived.read()
export const useLaunchLinkArrived = (): boolean => arrived.useValue()

/** Returns true for the address with which the development build's launcher starts the app. */
export const isDevClientLaunchUrl = (url: string): boolean =>
  /^[a-z][a-z\d+.-]*:\/\/expo-development-client\b/i.test(url)
