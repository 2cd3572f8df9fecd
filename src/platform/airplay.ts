export type AirplayModule = {
  showRoutePicker: (options: { prioritizesVideoDevices: boolean }) => void
  isConnected: () => boolean
  hasDestination: () => boolean
  /** Called for a change in either. Returns the function that stops listening. */
  subscribe: (listener: () => void) => () => void
}

/** Absent: a computer chooses its audio output in the system's own settings. */
export const loadAirplayModule = (): AirplayModule | null => null
