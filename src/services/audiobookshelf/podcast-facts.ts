import type { PodcastEpisodeFacts } from '#app/features/podcasts/episode-queries.ts'
import { parseShowType } from '#app/features/podcasts/episode-rules.ts'
import type { PodcastShowFacts } from '#app/features/podcasts/queries.ts'
import type { AbsEpisode, AbsItem } from './records.ts'
import { absAudioFileUrl } from './urls.ts'

const EPISODE_TYPES = ['full', 'trailer', 'bonus'] as const

/** Some feeds give a season or an episode as a number. */
const clean = (text: string | number | null | undefined): string | null => String(text ?? '').trim() || null

export const absPodcastShow = ({ media: { metadata } }: AbsItem): PodcastShowFacts => ({
  source: 'audiobookshelf',
  title: clean(metadata.title) ?? 'Untitled podcast',
  author: clean(metadata.author),
  description: clean(metadata.description),
  language: clean(metadata.language),
  feedUrl: clean(metadata.feedUrl),
  showType: parseShowType(metadata.type),
  explicit: metadata.explicit === true,
})

function publicationTime({ publishedAt, pubDate }: AbsEpisode): number | null {
  if (typeof publishedAt === 'number' && publishedAt > 0) return publishedAt
  const parsed = Date.parse(pubDate ?? '')
  return Number.isNaN(parsed) ? null : parsed
}

/** The episodes that have an audio file, in the server's order. */
export const absPodcastEpisodes = (item: AbsItem, baseUrl: string): PodcastEpisodeFacts[] =>
  (item.media.episodes ?? []).flatMap((episode) => {
    const file = episode.audioFile
    if (!file?.ino) return []
    const { filename, ext, size } = file.metadata
    return {
      episodeId: episode.id,
      guid: clean(episode.guid),
      title: clean(episode.title) ?? filename,
      description: clean(episode.description) ?? clean(episode.subtitle),
      publishedAt: publicationTime(episode),
      season: clean(episode.season),
      episodeNumber: clean(episode.episode),
      episodeType: EPISODE_TYPES.find((type) => type === clean(episode.episodeType)?.toLowerCase()) ?? null,
      durationSeconds: episode.duration || file.duration || 0,
      sizeBytes: size || episode.size || null,
      mimeType: file.mimeType || episode.enclosure?.type || 'audio/mpeg',
      audioUrl: absAudioFileUrl(baseUrl, item.id, file.ino),
      extension: ext || /\.[a-z\d]+$/i.exec(filename)?.[0] || '.mp3',
      chapters: (episode.chapters ?? [])
        .filter(({ start }) => Number.isFinite(start))
        .map(({ start, end, title }) => ({ start, end, title: clean(title) ?? '' })),
    }
  })

export const absPodcastEpisodesStamp = ({ updatedAt, media }: AbsItem): string =>
  `absp1:${updatedAt}:${media.numEpisodes ?? media.episodes?.length ?? 0}`
