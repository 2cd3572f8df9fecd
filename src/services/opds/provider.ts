import { listServerLibraries } from '#app/database/servers/libraries.ts'
import { getServer, type Server } from '#app/database/servers/servers.ts'
import { connectionEndpoints } from '#app/features/sources/health/connection-endpoints.ts'
import type { Provider } from '#app/services/providers.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { opdsDownloader } from './download.ts'
import { opdsIndexEndpoints } from './indexing/endpoints.ts'
import { enableIndexForNewOpdsServer } from './indexing/queries.ts'
import { readOpdsCatalogsAgain } from './indexing/runs.ts'
import { opdsSignIn } from './sign-in.ts'

/** Resolves once the runs have started. Each dispatches `sourceSynced` at its end. */
async function refreshIndexes(
  { uuid: serverUuid, baseUrl: rootUrl }: Server,
  dispatch: AppDispatch,
  full = false,
) {
  const { refreshOpdsLibraryIndex } = opdsIndexEndpoints.endpoints
  for (const { uuid: libraryUuid } of await listServerLibraries(serverUuid))
    await dispatch(
      refreshOpdsLibraryIndex.initiate({ libraryUuid, serverUuid, rootUrl, full }, { track: false }),
    ).unwrap()
}

export const provider: Provider = {
  async sync(serverUuid, dispatch, { force, isBookLost } = {}) {
    // An update of a catalog can change the links of its books
    if (isBookLost) return readOpdsCatalogsAgain(serverUuid, dispatch)
    // The server may be at another of its addresses now
    const { checkServerConnectionsHealth } = connectionEndpoints.endpoints
    await dispatch(checkServerConnectionsHealth.initiate({ serverUuid }, { track: false })).unwrap()
    // Unless forced, reads only the newest books of a catalog that has been read to its end
    await refreshIndexes(await getServer(serverUuid), dispatch, force)
  },
  startIndexing: refreshIndexes,
  async afterCreate({ uuid: serverUuid, baseUrl: rootUrl }) {
    await enableIndexForNewOpdsServer({ serverUuid, rootUrl })
  },
  signIn: opdsSignIn,
  download: opdsDownloader,
}
