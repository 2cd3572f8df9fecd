import { bookTags } from '#app/store/cache-tags.ts'
import type { Tag } from '#app/store/local-api.ts'

export const episodesTag = (bookUuid: string): Tag => ({ type: 'PodcastEpisodes', id: bookUuid })

export const showDownloadTags = (bookUuid: string): Tag[] => [
  episodesTag(bookUuid),
  ...bookTags([bookUuid]),
  'Downloads',
]
