/*
 * Decides whether a download, a stream or a sync may go ahead on the present connection. Each
 * exported check reads the platform's network state at the moment of the call, joins it with the
 * user's preference and passes both to a private decide function that depends on its arguments
 * alone. Nothing is cached, so a decision holds for the connection at that moment and has to be
 * asked for again later.
 */
import { recordOf } from '#app/lib/json/loose-json.ts'
import { networkState } from '#app/platform/network-state.ts'
import type { GlobalPreferences } from './preferences/default-preferences.ts'

export type NetworkDecision = {
  allowed: boolean
  /** Why not: a sentence for the user. */
  reason?: string
  /** The stream may start once the user has agreed. */
  needsAsk?: boolean
}

/**
 * Serves both as the sentence shown to the user and as the mark that `isWifiRefusal` compares
 * with, so both uses must keep sharing this constant.
 */
const WIFI_FOR_DOWNLOADS = 'Wi-Fi is required for downloads.'
/** Takes the error of an endpoint. `downloadBook` itself shows this refusal to a user who asked for the download. */
export const isWifiRefusal = (refusal: unknown): boolean => recordOf(refusal).error === WIFI_FOR_DOWNLOADS

type NetworkPreferences = GlobalPreferences['network']
/** Null when the platform can't tell, which never blocks anything. */
type Connection = { connectionType: string | null }

const UNMETERED_CONNECTION_TYPES = ['WIFI', 'ETHERNET']
const isUnmeteredConnection = (kind: string | null): boolean =>
  kind !== null && UNMETERED_CONNECTION_TYPES.includes(kind)
/**
 * Any known type outside the list counts as metered: 'WIFI' gives false, 'CELLULAR' gives true.
 * Null gives false here and in `isUnmeteredConnection`, so the two are not opposites.
 */
const isMetered = (kind: string | null) => kind !== null && !isUnmeteredConnection(kind)

function decideDownload({
  wifiOnlyDownloads,
  connectionType,
}: Pick<NetworkPreferences, 'wifiOnlyDownloads'> & Connection): NetworkDecision {
  return wifiOnlyDownloads && isMetered(connectionType)
    ? { allowed: false, reason: WIFI_FOR_DOWNLOADS }
    : { allowed: true }
}

function decideStream({
  cellularStreaming,
  connectionType,
}: Pick<NetworkPreferences, 'cellularStreaming'> & Connection): NetworkDecision {
  // Leaves before the preference is looked at, so even 'disable' doesn't stop a stream on Wi-Fi or
  // on an unknown connection.
  if (!isMetered(connectionType)) return { allowed: true }
  if (cellularStreaming === 'ask')
    return { allowed: false, needsAsk: true, reason: "You're on cellular data." }
  if (cellularStreaming === 'disable')
    return { allowed: false, reason: 'Streaming over cellular is turned off in Settings.' }
  // Reached on a metered connection when the preference is neither 'ask' nor 'disable'.
  return { allowed: true }
}

function decideSync({
  wifiOnlySync,
  reachable,
  connectionType,
}: Pick<NetworkPreferences, 'wifiOnlySync'> & Connection & { reachable: boolean | null }): NetworkDecision {
  // Compares with false because null means unknown and must not block. Being offline is tested
  // first, so it is the reason given even when the Wi-Fi rule would refuse as well.
  if (reachable === false) return { allowed: false, reason: "You're offline." }
  return wifiOnlySync && isMetered(connectionType)
    ? { allowed: false, reason: 'Wi-Fi is required for sync.' }
    : { allowed: true }
}

export const isNetworkReachable = (): boolean => networkState().isConnected

export const canDownloadNow = (network: Pick<NetworkPreferences, 'wifiOnlyDownloads'>): NetworkDecision =>
  decideDownload({ ...network, connectionType: networkState().type })
export const canStreamNow = (network: Pick<NetworkPreferences, 'cellularStreaming'>): NetworkDecision =>
  decideStream({ ...network, connectionType: networkState().type })
export const canSyncNow = (network: Pick<NetworkPreferences, 'wifiOnlySync'>): NetworkDecision =>
  decideSync({ ...network, reachable: isNetworkReachable(), connectionType: networkState().type })
