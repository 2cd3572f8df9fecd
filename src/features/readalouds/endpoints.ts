import { bookDownloadEndpoints } from '#app/features/downloads/endpoints.ts'
import { attemptWrite } from '#app/store/attempts.ts'
import { type EndpointError, localApi } from '#app/store/local-api.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { setReadaloudSwapRequested } from './swap.ts'

export const readaloudSwapEndpoints = localApi.injectEndpoints({
  endpoints: (build) => ({
    /** Downloads the readaloud of that copy, which then replaces the separate ebook and audiobook. */
    requestReadaloudSwap: build.mutation<null, { holderUuid: string; replacesRecording?: boolean }>({
      async queryFn({ holderUuid: bookUuid, replacesRecording }, { dispatch }) {
        const begun = await (dispatch as AppDispatch)(
          bookDownloadEndpoints.endpoints.downloadBook.initiate(
            { bookUuid, format: 'readaloud', replacesRecording, origin: 'manual' },
            { track: false },
          ),
        )
        if (begun.error) return { error: begun.error as EndpointError }
        return attemptWrite(() => setReadaloudSwapRequested(bookUuid, Date.now()))
      },
    }),
  }),
})

export const { useRequestReadaloudSwapMutation } = readaloudSwapEndpoints
