import type { ServerProvider } from '#app/database/schema.ts'
import { getServerDisplayName } from '#app/database/servers/provider-facts.ts'

export type ReauthTarget = { kind: 'absolute'; href: string } | { kind: 'tab'; path: string }
type Server = { uuid: string; name: string | null; provider: ServerProvider }

export function serverSignInTarget({ uuid, provider }: Pick<Server, 'uuid' | 'provider'>): ReauthTarget {
  if (provider.startsWith('plex')) return { kind: 'absolute', href: '/plex/auth' }
  return { kind: 'tab', path: provider === 'patreon_manual' ? 'patreon-login' : `server-signin/${uuid}` }
}

export const hrefInTab = (target: ReauthTarget, tab: string): string =>
  target.kind === 'absolute' ? target.href : `/${tab}/${target.path}`

/** `servers` is undefined until the list has been read. */
export function reauthBannerTarget(
  serverUuids: readonly string[],
  servers: readonly Server[] | undefined,
): { label: string; target: ReauthTarget } | null {
  const known = servers?.filter(({ uuid }) => serverUuids.includes(uuid))
  const count = (known ?? serverUuids).length
  if (!count) return null
  const serverList = { kind: 'tab', path: 'servers' } as const
  if (count > 1) return { label: `${count} servers need re-authentication`, target: serverList }
  const server = known?.[0]
  return {
    label: `${(server && getServerDisplayName(server)) || 'A server'} needs re-authentication`,
    target: server ? serverSignInTarget(server) : serverList,
  }
}
