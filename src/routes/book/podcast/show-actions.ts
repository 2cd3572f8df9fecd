import { logger } from '#app/core/logging/logger.ts'
import { isWifiRefusal } from '#app/core/network-policy.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { cannotComeBack } from '#app/features/book-menu/confirmations.ts'
import { openPodcastSettings, removeDownload } from '#app/features/book-menu/use-book-menu.ts'
import { bookDownloadEndpoints } from '#app/features/downloads/endpoints.ts'
import { isDeviceOnlyBook } from '#app/features/library/downloaded-formats.ts'
import { openListenSession } from '#app/features/navigation/open-media.ts'
import { getPosition } from '#app/features/playback/selectors.ts'
import { podcastEndpoints } from '#app/features/podcasts/endpoints.ts'
import type { ShownEpisode } from '#app/features/podcasts/episode-queries.ts'
import { END_SECONDS, episodeForHref, isShowOver } from '#app/features/podcasts/episode-rules.ts'
import type { NoteRow } from '#app/features/reader/contents/entry-notes.ts'
import { sourcesEndpoints } from '#app/features/sources/source-endpoints.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { audioSeekOf } from '#app/lib/publication/locator-fractions.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import { withRoundedTimeFragment } from '#app/lib/publication/time-fragments.ts'
import { countOf } from '#app/lib/text/format.ts'
import { showAlert, showConfirmation } from '#app/platform/display/dialogs.ts'
import { playerTrackChanged } from '#app/store/actions.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { type EpisodeRowModel, episodeTrackHref } from './episode-format.ts'
import { AUTO_DOWNLOAD_KEY_PREFIX } from './menus.ts'

/** `heard` is the show's track that the player has. */
type Show = { book: EntryBook; episodes: readonly ShownEpisode[]; heard: PlayerTrack | null }
type Handlers = Record<string, (() => unknown) | undefined>

const untracked = { track: false }

const idsOf = (episodes: readonly ShownEpisode[]) => episodes.map(({ episodeId }) => episodeId)
export const isUnplayed = ({ finishedAt }: ShownEpisode): boolean => finishedAt === null
export const isDownloaded = ({ downloadStatus }: ShownEpisode): boolean => downloadStatus === 'DOWNLOADED'

/** After the last track's end there is nothing to resume, but other episodes may be unplayed. */
export const canResume = ({ position, audiobook }: Show['book']): boolean =>
  Boolean(position?.locator) && !isShowOver(position?.locator, audiobook?.manifest?.readingOrder)

/** Returns the actions of the buttons and menus on a show's page. */
export function createShowActions({ book, episodes, heard }: Show, dispatch: AppDispatch) {
  const { uuid: bookUuid } = book
  const {
    downloadPodcastEpisodes,
    removePodcastEpisodeDownloads,
    setPodcastAutoDownload,
    setPodcastEpisodesPlayed,
  } = podcastEndpoints.endpoints

  const listen = (seekToHref?: string) =>
    openListenSession({ bookUuid, format: 'audiobook', autoPlay: true, seekToHref })

  function openEpisode(episode: ShownEpisode, position: number) {
    const href = episodeTrackHref(book.audiobook?.manifest, episode)
    logger.info('[podcastDetail] open episode', {
      bookUuid,
      episodeId: episode.episodeId,
      hasTrack: href !== null,
    })
    if (href && heard) dispatch(playerTrackChanged({ relativeUri: href, position }))
    // The tracks of a show that was never opened are made then, with these addresses
    listen(withRoundedTimeFragment(href ?? episode.audioUrl, position))
  }

  const setPlayed = (episodeIds: string[], played: boolean) =>
    dispatch(setPodcastEpisodesPlayed.initiate({ bookUuid, episodeIds, played }, untracked))

  async function download(episodeId: string) {
    const { error } = await dispatch(
      downloadPodcastEpisodes.initiate({ bookUuid, episodeIds: [episodeId] }, untracked),
    )
    // The download request shows its own alert in this case
    if (error && !isWifiRefusal(error)) await showAlert("Couldn't download", syncErrorMessage(error))
  }

  async function confirmRemoval(title: string, what: string, episodeIds: string[]) {
    const ids = new Set(episodeIds)
    const lost = episodes.filter((episode) => ids.has(episode.episodeId) && !episode.canBeStreamed).length
    const again =
      lost < episodeIds.length
        ? `${what} will stream from your server again${lost ? `, but not the ${lost} that it has deleted` : ''}.`
        : cannotComeBack(what, lost)
    if (!(await showConfirmation(title, again, 'Remove', { destructive: true }))) return
    // Nothing of the show would be left
    if (isDeviceOnlyBook(book) && episodeIds.length === episodes.length)
      await removeDownload(dispatch, { bookUuid, format: 'audiobook', deleteRecord: true })
    else await dispatch(removePodcastEpisodeDownloads.initiate({ bookUuid, episodeIds }, untracked))
  }

  async function confirmMarkAllPlayed() {
    const confirmed = await showConfirmation(
      'Mark All as Played?',
      'Every episode of this show will show as played.',
      'Mark as Played',
    )
    if (confirmed) await setPlayed(idsOf(episodes.filter(isUnplayed)), true)
  }

  async function refresh() {
    const { serverProvider: provider } = book
    if (provider)
      await dispatch(
        sourcesEndpoints.endpoints.hydrateAudioManifest.initiate(
          { bookUuid, provider, force: true },
          untracked,
        ),
      )
  }

  return {
    refresh,
    /** Continues at the saved position, or starts the first unplayed episode. */
    play: () => listen(),
    openBookmark({ locator }: Pick<NoteRow, 'locator'>) {
      const episode = episodeForHref(episodes, locator.href)
      if (episode) openEpisode(episode, audioSeekOf(locator).position)
    },
    openRow(row: EpisodeRowModel) {
      const episode = episodes.find(({ episodeId }) => episodeId === row.episodeId)
      if (!episode) return
      // Of the episode in the player, the stored place is seconds old, or none while it is heard again
      const heardTo = episodeForHref([episode], heard?.relativeUri) ? getPosition() : Infinity
      openEpisode(episode, heardTo < episode.durationSeconds - END_SECONDS ? heardTo : row.resumeSeconds)
    },
    runEpisodeAction: ({ episodeId, title }: EpisodeRowModel, actionKey: string) => {
      const handlers: Handlers = {
        download: () => download(episodeId),
        'remove-download': () => confirmRemoval('Remove Download?', `"${title}"`, [episodeId]),
        'stop-download': () =>
          dispatch(
            bookDownloadEndpoints.endpoints.cancelDownload.initiate(
              { bookUuid, format: 'audiobook' },
              untracked,
            ),
          ),
        'mark-played': () => setPlayed([episodeId], true),
        'mark-unplayed': () => setPlayed([episodeId], false),
      }
      handlers[actionKey]?.()
    },
    runShowAction: (actionKey: string) => {
      if (actionKey.startsWith(AUTO_DOWNLOAD_KEY_PREFIX)) {
        const count = Number(actionKey.slice(AUTO_DOWNLOAD_KEY_PREFIX.length))
        void dispatch(setPodcastAutoDownload.initiate({ bookUuid, count }, untracked))
        return
      }
      const downloadedIds = idsOf(episodes.filter(isDownloaded))
      const downloads = countOf(downloadedIds.length, 'downloaded episode')
      const handlers: Handlers = {
        'podcast-settings': () => openPodcastSettings(bookUuid),
        'mark-all-played': confirmMarkAllPlayed,
        'remove-downloads': () => confirmRemoval('Remove Downloads?', downloads, downloadedIds),
        refresh,
      }
      handlers[actionKey]?.()
    },
  }
}
