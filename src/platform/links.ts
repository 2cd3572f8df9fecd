import { onDeviceEvent } from './bridge/device.ts'

/** The link that opened the app, or the place inside it that was opened or reloaded; null for a plain start. */
export { launchAddress } from './bridge/device.ts'

/** Calls the listener with links that arrive while the app runs. Returns the function that stops listening. */
export const onAddress = (listener: (address: string) => void) =>
  onDeviceEvent('addressOpened', ({ address }) => listener(address))
