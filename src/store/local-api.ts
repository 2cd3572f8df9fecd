import { createApi, type BaseQueryFn } from '@reduxjs/toolkit/query/react'

/** A cached result with any tag of a type is read again when the bare type is invalidated. */
const tagTypes = [
  'Books',
  'Highlights',
  'Bookmarks',
  'BookPreferences',
  'Preferences',
  'Servers',
  'ServerAccessTokens',
  'Lists',
  'Creators',
  'Series',
  'Tags',
  'ServerConnections',
  'ServerLibraries',
  'ServerHealth',
  'OpdsFeed',
  'OpdsIndex',
  'Downloads',
  'PatreonAuth',
  'DeepView',
  'BookLinks',
  'ReadaloudCreate',
  'ReadingAccounts',
  'BookProviderLinks',
  'RoyalRoad',
  'StoryLectern',
  'PodcastEpisodes',
] as const
export type TagType = (typeof tagTypes)[number]
export type Tag = TagType | { type: TagType; id: string }

/** Why an endpoint refused, in words for the reader. The code is for callers that do something about it. */
export type EndpointError = { error: string; code?: string }

const readsNothing: BaseQueryFn<void, null, EndpointError> = () => ({ data: null })

/** The cache of what screens read from the library. The endpoints are in files beside this one and in the features. */
export const localApi = createApi({
  reducerPath: 'localApi',
  baseQuery: readsNothing,
  tagTypes,
  // Otherwise a slow request to a server would delay all screens
  invalidationBehavior: 'immediately',
  endpoints: () => ({}),
})
