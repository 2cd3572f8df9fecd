import { deviceModel, memoryFootprint } from '#app/platform/device-facts.ts'
import { networkState } from '#app/platform/network-state.ts'
import { randomUUID } from '#app/platform/random.ts'
import { keyValuesNow } from '#app/platform/storage/key-value.ts'

function orElse<T>(fallback: T, ask: () => T): T {
  try {
    return ask()
  } catch {
    return fallback
  }
}
const crashReports = 'crashReports'
const diagnosticsSalt = 'diagnosticsSalt'

/** True until the user switches them off. */
export const getCrashReportsEnabled = (): boolean =>
  orElse(true, () => keyValuesNow.get(crashReports) !== 'off')
export const setCrashReportsEnabled = (on: boolean): void =>
  orElse(undefined, () => keyValuesNow.set(crashReports, on ? 'on' : 'off'))

/** Mixed into identifiers in diagnostics, to hide them. The same for the life of this installation, and never sent. */
export const getDiagnosticsSalt = (): string =>
  orElse('', () => {
    const kept = keyValuesNow.get(diagnosticsSalt)
    if (kept) return kept
    const salt = randomUUID()
    keyValuesNow.set(diagnosticsSalt, salt)
    return salt
  })

export const getDeviceModel = (): string | null => orElse(null, deviceModel)
export const getNetworkPath = (): { isOnline: boolean; interface: string } =>
  orElse({ isOnline: true, interface: 'other' }, () => {
    const { isConnected, type } = networkState()
    return { isOnline: isConnected, interface: type.toLowerCase() }
  })
export const getSessionVitals = () => ({
  footprintBytes: orElse(undefined, memoryFootprint),
  network: getNetworkPath().interface,
})
