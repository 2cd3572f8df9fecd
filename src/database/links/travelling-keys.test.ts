import { beforeAll, expect, test } from 'vitest'
import { db } from '#app/database/handles.ts'
import { updatePreference } from '#app/database/preferences.ts'
import type { ServerProvider } from '#app/database/schema.ts'
import { openLibrary } from '../../../test/library.ts'
import { addServer } from '../../../test/small-library.ts'
import { getBookNamespaces, idOf, travellingKey } from './travelling-keys.ts'

beforeAll(openLibrary)

type Case = [what: string, provider: ServerProvider, servers: string, keys: string]
// Each server is its account, with "=" and the namespace in its record if it has one
test.each<Case>([
  ['one account', 'audiobookshelf_manual', 'anna', 'li_1'],
  ['the second account', 'audiobookshelf_manual', 'anna ben', 'li_1 nas~ben/li_1'],
  ['the synced account before a new one', 'audiobookshelf_manual', 'ben anna=', 'nas~ben/li_1 li_1'],
  ['a published choice', 'audiobookshelf_manual', 'ben=nas~ben anna=', 'nas~ben/li_1 li_1'],
  ['two that shared their keys', 'audiobookshelf_manual', 'anna= ben=', 'nas~anna/li_1 nas~ben/li_1'],
  ['two sections of one person', 'plex_manual', 'anna= Anna=', 'li_1 li_1'],
  ['a second Plex account', 'plex_manual', 'anna= ben=plex~ben', 'li_1 plex~ben/li_1'],
])('the synced keys of %s', async (_, provider, servers, keys) => {
  await db.deleteFrom('server').execute()
  const records: Record<string, unknown> = {}
  const uuids: string[] = []
  for (const [at, server] of servers.split(' ').entries()) {
    const [username, bookNamespace] = server.split('=')
    const uuid = `${at}`
    uuids.push(uuid)
    const plexMachineIdentifier = provider === 'plex_manual' ? 'plex' : null
    await addServer(uuid, provider, { username, baseUrl: 'http://nas', plexMachineIdentifier })
    if (bookNamespace !== undefined)
      records[uuid] = { value: JSON.stringify({ username, bookNamespace: bookNamespace || null }) }
  }
  await updatePreference('icloudServerSyncState', records)
  const namespaces = await getBookNamespaces()
  const synced = uuids.map((serverUuid) => travellingKey({ serverUuid, bookKey: 'li_1' }, namespaces))
  expect(synced).toEqual(keys.split(' '))
  expect(synced.map((key) => idOf(key!))).toEqual(uuids.map(() => 'li_1'))
})
