import { getServer } from '#app/database/servers.ts'
import { secureStore } from '#app/platform/secure-store.ts'
import { bookOrbit } from '../bookorbit.ts'
import { markServerNeedsReauth } from '../slices/library.ts'
import { localApi } from './local-api.ts'

type OfServer = { serverUuid: string }
const keptSeconds = 3600

async function accessToken(serverUuid: string): Promise<string | null> {
  const { provider } = await getServer(serverUuid)
  if (provider !== 'bookorbit_manual') return secureStore.read(`server.${serverUuid}.token`)
  return (await bookOrbit()?.accessToken(serverUuid)) ?? null
}

export const serverCredentialEndpoints = localApi.injectEndpoints({
  endpoints: (build) => ({
    /** Null when the reader must sign in first. */
    getServerAccessToken: build.query<string | null, OfServer>({
      async queryFn({ serverUuid }, { dispatch }) {
        try {
          return { data: await accessToken(serverUuid) }
        } catch (error) {
          if (!bookOrbit()?.needsSignIn(error))
            return { error: { error: (error instanceof Error && error.message) || 'No sign-in token' } }
          dispatch(markServerNeedsReauth(serverUuid))
          return { data: null }
        }
      },
      providesTags: (_result, _error, { serverUuid }) => [{ type: 'ServerAccessTokens', id: serverUuid }],
      keepUnusedDataFor: keptSeconds,
    }),
  }),
})

export const { useGetServerAccessTokenQuery } = serverCredentialEndpoints
