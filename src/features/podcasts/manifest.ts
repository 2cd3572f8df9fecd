import { sumBy } from 'es-toolkit/math'
import { db } from '#app/database/handles.ts'
import { createAudiobookManifest } from '#app/lib/publication/audiobook-profile.ts'
import type { AudiobookManifest } from '#app/lib/publication/manifests.ts'
import { withRoundedTimeFragment } from '#app/lib/publication/time-fragments.ts'
import { getPlayableEpisodes, type PodcastEpisodeRecord } from './episode-queries.ts'
import { type PodcastShowFacts, refreshPodcastSummary } from './queries.ts'

type ShowTitles = Pick<PodcastShowFacts, 'title' | 'author' | 'description' | 'language'>

/** Builds a manifest with one track per episode. An episode without chapters is one entry of the table of contents. */
const podcastManifest = (
  { title, author, language, description }: ShowTitles,
  episodes: readonly PodcastEpisodeRecord[],
): AudiobookManifest =>
  createAudiobookManifest(
    {
      title,
      author,
      language,
      duration: sumBy(episodes, ({ durationSeconds }) => durationSeconds),
      description,
    },
    episodes.map((episode) => ({
      href: episode.audioUrl,
      localHref: episode.localFilename,
      type: episode.mimeType,
      duration: episode.durationSeconds,
      title: episode.title,
    })),
    episodes.flatMap((episode) =>
      (episode.chapters.length ? episode.chapters : [{ start: 0, title: episode.title }]).map((chapter) => ({
        href: withRoundedTimeFragment(episode.audioUrl, chapter.start),
        title: chapter.title,
      })),
    ),
  )

/**
 * Builds and stores the manifest from the stored episodes, including downloaded ones that the server no longer lists.
 */
export async function writePodcastManifest(
  bookUuid: string,
  show: ShowTitles,
  at: number,
): Promise<AudiobookManifest> {
  const manifest = podcastManifest(show, await getPlayableEpisodes(bookUuid))
  await db
    .updateTable('audiobook')
    .set({
      manifest: JSON.stringify(manifest),
      durationSeconds: manifest.metadata?.duration,
      chaptersSyncedAt: at,
    })
    .where('bookUuid', '=', bookUuid)
    .execute()
  return manifest
}

/**
 * Takes the episodes that can't be played any more out of the manifests and counts of shows without a server, and of
 * `bookUuid`. Returns these shows. When they get a server, its next sync lists all episodes again.
 */
export async function trimShows(bookUuid: string | null = null): Promise<string[]> {
  const shows = await db
    .selectFrom('podcast')
    .innerJoin('book', 'book.uuid', 'podcast.bookUuid')
    .select(['book.uuid', 'serverUuid', 'title', 'description', 'language'])
    .where((is) => is.or([is('serverUuid', 'is', null), is('book.uuid', '=', bookUuid)]))
    .execute()
  for (const { uuid, serverUuid, ...titles } of shows) {
    if (!serverUuid)
      await db.updateTable('podcast').set({ episodesStamp: null }).where('bookUuid', '=', uuid).execute()
    await writePodcastManifest(uuid, { ...titles, author: null }, Date.now())
    await refreshPodcastSummary(uuid, Date.now())
  }
  return shows.map(({ uuid }) => uuid)
}
