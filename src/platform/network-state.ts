export type NetworkState = { type: string; isConnected: boolean }

/** Only browsers on phones and tablets tell how they are connected. */
const connection = () =>
  (globalThis.navigator as (Navigator & { connection?: EventTarget & { type?: string } }) | undefined)
    ?.connection

export const tellsConnection = (): boolean => connection()?.type !== undefined

/** "WIFI", "ETHERNET", "CELLULAR", "NONE" and the like. A computer's connection counts as unmetered. */
export function networkState(): NetworkState {
  // Tests without a page don't have this value
  const isConnected = navigator.onLine ?? true
  return { type: isConnected ? (connection()?.type?.toUpperCase() ?? 'ETHERNET') : 'NONE', isConnected }
}

/** Calls the listener with every change. Returns the function that stops listening. */
export function onNetworkChange(listener: (state: NetworkState) => void): () => void {
  const stop = new AbortController()
  const notify = () => listener(networkState())
  const { signal } = stop
  globalThis.window?.addEventListener('online', notify, { signal })
  globalThis.window?.addEventListener('offline', notify, { signal })
  connection()?.addEventListener('change', notify, { signal })
  return () => stop.abort()
}
