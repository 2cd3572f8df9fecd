import { decodeJsonObject } from '#app/database/json-columns.ts'
import { getServerDisplayName } from '#app/database/servers/provider-facts.ts'
import type { Server } from '#app/database/servers/servers.ts'
import { IN_BROWSER } from '#app/platform/system.ts'
import { parseStorytellerPermissions } from '#app/services/storyteller/permissions.ts'

export type EditTarget = {
  bookUuid: string
  serverUuid: string | null
  onDevice: boolean
  all: boolean
  serverName: string
  canEdit: boolean
  reason: string | null
  /** The places that "All" edits. */
  detail?: string
}

/**
 * Returns whether the user's account may edit books on a server, or undefined while that isn't known. Null for a source
 * that can't be edited. `checked` is the answer of the source's `checkAccess`.
 */
export function mayEditMetadata(
  { provider, userPermissions }: Pick<Server, 'provider' | 'userPermissions'>,
  checked?: boolean,
): boolean | null | undefined {
  switch (provider) {
    case 'bookorbit_manual':
    case 'plex_manual':
      return checked
    case 'storyteller_manual':
      return parseStorytellerPermissions(userPermissions)?.bookUpdate
    case 'audiobookshelf_manual': {
      const update = decodeJsonObject(userPermissions)?.update
      return typeof update === 'boolean' ? update : undefined
    }
    case 'opds_manual':
    case 'patreon_manual':
    case 'lectern_cloud':
      return null
  }
}

function refusalText(mayEdit: boolean | undefined): string | null {
  if (mayEdit) return null
  return mayEdit === false ? "Your account can't edit books there" : 'Checking your access…'
}

const numberRepeatedNames = (targets: EditTarget[]): EditTarget[] =>
  targets.map((target) => {
    const namesakes = targets.filter(({ serverName }) => serverName === target.serverName)
    if (namesakes.length < 2) return target
    return { ...target, serverName: `${target.serverName}, copy ${namesakes.indexOf(target) + 1}` }
  })

/** The name of the target that changes no server. */
export const THIS_DEVICE = IN_BROWSER ? 'This Computer' : 'This Phone'

/** "All" when a server can be edited, then the server copies, then this device. */
export function editTargets(
  bookUuid: string,
  copies: readonly { bookUuid: string; server: Server; checked?: boolean }[],
): EditTarget[] {
  const onServers = copies.flatMap(({ bookUuid: copyUuid, server, checked }): EditTarget[] => {
    const mayEdit = mayEditMetadata(server, checked)
    if (mayEdit === null) return []
    const place = { bookUuid: copyUuid, serverUuid: server.uuid, serverName: getServerDisplayName(server) }
    return [
      { ...place, onDevice: false, all: false, canEdit: mayEdit === true, reason: refusalText(mayEdit) },
    ]
  })
  const own = { bookUuid, serverUuid: null, onDevice: false, all: false, canEdit: true, reason: null }
  const editable = onServers.filter(({ canEdit }) => canEdit).map(({ serverName }) => serverName)
  const detail = [THIS_DEVICE, ...editable].join(', ')
  const all: EditTarget = { ...own, all: true, serverName: 'All', detail }
  const phone: EditTarget = { ...own, onDevice: true, serverName: THIS_DEVICE }
  return numberRepeatedNames([...(editable.length ? [all] : []), ...onServers, phone])
}
