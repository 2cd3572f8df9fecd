import { difference, uniq } from 'es-toolkit/array'
import type { SyncNowResult } from './sync-engine.ts'

export type CloudSyncStatus = 'moved' | 'up-to-date' | 'no-identity' | 'off' | 'failed'

export const NOT_FROM_SERVER = "This book isn't from a server, so its progress stays on this device"
const CLOUD_MESSAGES: Record<CloudSyncStatus, string | null> = {
  // The sync notice reports a move
  moved: null,
  'up-to-date': 'Progress is up to date in iCloud',
  'no-identity': NOT_FROM_SERVER,
  off: 'Turn on Sync across my devices in Settings › Sync & Notifications › Sync & Network',
  failed: "Couldn't reach iCloud. Try again in a moment.",
}
const syncBookNowMessage = (status: CloudSyncStatus): string | null => CLOUD_MESSAGES[status]

function joinNames(names: readonly string[]): string {
  const distinct = uniq(names)
  return distinct.length < 2
    ? distinct.join('')
    : `${distinct.slice(0, -1).join(', ')} and ${distinct.at(-1)}`
}

export function syncNowMessage(cloud: CloudSyncStatus | null, servers: SyncNowResult | null): string | null {
  if (!servers || servers.status === 'none' || servers.status === 'off') {
    if (cloud) return syncBookNowMessage(cloud)
    return servers?.status === 'off'
      ? 'Turn on Sync progress with servers in Settings › Sync & Notifications › Sync & Network'
      : null
  }
  const { status, labels, signedOutLabels: signedOut, failedLabels, keptLabel } = servers
  const failed = [...failedLabels, ...(cloud === 'failed' ? ['iCloud'] : [])]
  const upToDate = [
    ...difference(labels, [...signedOut, ...failed]),
    ...(cloud === 'up-to-date' ? ['iCloud'] : []),
  ]
  const lines: string[] = []
  if (status === 'kept' && keptLabel)
    lines.push(`Kept your place. ${keptLabel} has an earlier one saved more recently`)
  else if (status !== 'moved' && cloud !== 'moved' && upToDate.length) {
    const line = `Progress is up to date in ${joinNames(upToDate)}`
    if (!failed.length && !signedOut.length) return line
    lines.push(line)
  }
  if (signedOut.length) lines.push(`Sign in to ${joinNames(signedOut)} again to sync its progress`)
  if (failed.length) lines.push(`Couldn't reach ${joinNames(failed)}. Try again in a moment`)
  return lines.length ? `${lines.join('. ')}.` : null
}

export function syncSourcesText(
  servers: readonly string[],
  icloud: boolean,
): { footnote: string; hint: string } {
  const withCloud = icloud || !servers.length
  const sources = [joinNames(servers), withCloud && 'your other devices'].filter(Boolean).join(' and ')
  return {
    footnote: `Gets this book's position from ${sources}.`,
    hint: `Get this book's position from ${joinNames(withCloud ? [...servers, 'iCloud'] : servers)}`,
  }
}
