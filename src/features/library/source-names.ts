import { PROVIDER_FACTS } from '#app/database/servers/provider-facts.ts'

/** Any record that says where a copy comes from. */
type Sourced = { serverName?: string | null; provider?: string | null; serverUuid?: string | null }

const PROVIDER_NAMES = new Map(Object.entries(PROVIDER_FACTS).map(([provider, { name }]) => [provider, name]))
export const THIS_DEVICE = 'This device'

const providerNameOf = ({ provider }: Sourced) => PROVIDER_NAMES.get(provider ?? '')
const isOnServer = ({ provider, serverUuid }: Sourced) => !!(provider || serverUuid)

export const sourceDisplayName = (copy: Sourced): string =>
  copy.serverName?.trim() || (providerNameOf(copy) ?? (isOnServer(copy) ? 'Server' : THIS_DEVICE))

function sourceKindLabel(copy: Sourced): string | null {
  const name = providerNameOf(copy)
  if (!name) return isOnServer(copy) ? 'Server' : null
  return copy.provider === 'lectern_cloud' || copy.provider === 'patreon_manual' ? name : `${name} server`
}

/** Names the source of a copy, such as "Den · Plex server". A name that only repeats the kind is left out. */
export function sourceLine(copy: Sourced): string {
  const kind = sourceKindLabel(copy)
  if (!kind) return THIS_DEVICE
  const name = copy.serverName?.trim() ?? ''
  const repeatsKind = [kind, providerNameOf(copy)].some((text) => text?.toLowerCase() === name.toLowerCase())
  return !name || repeatsKind ? kind : `${name} · ${kind}`
}
