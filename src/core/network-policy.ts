import { networkState } from '#app/platform/network-state.ts'
import type { GlobalPreferences } from './preferences/default-preferences.ts'

export type NetworkDecision = {
  allowed: boolean
  /** For the reader. */
  reason?: string
}

const unmetered = ['WIFI', 'ETHERNET']

/** Whether the reader's settings let downloads use the connection of now. */
export function canDownloadNow({
  wifiOnlyDownloads,
}: Pick<GlobalPreferences['network'], 'wifiOnlyDownloads'>): NetworkDecision {
  return wifiOnlyDownloads && !unmetered.includes(networkState().type)
    ? { allowed: false, reason: 'Wi-Fi is required for downloads.' }
    : { allowed: true }
}
