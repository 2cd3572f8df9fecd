import { followFiction } from '#app/database/royal-road.ts'
import { notAStoryLink, parseFictionId } from '#app/services/royal-road/fiction.ts'
import { attempt } from './attempts.ts'
import { localApi } from './local-api.ts'

/** The stories that the reader follows on Royal Road. */
export const royalRoadEndpoints = localApi.injectEndpoints({
  endpoints: (build) => ({
    /** By what was pasted: a link, or the story's number. */
    followRoyalRoadFiction: build.mutation<{ fictionId: string }, string>({
      async queryFn(pasted) {
        const fictionId = parseFictionId(pasted)
        if (!fictionId) return { error: { error: notAStoryLink } }
        return attempt(async () => {
          const { fetchFeed } = await import('#app/services/royal-road/feed.ts')
          await followFiction(fictionId, await fetchFeed(fictionId))
          return { fictionId }
        })
      },
      invalidatesTags: [{ type: 'RoyalRoad', id: 'LIST' }],
    }),
  }),
})
