import { delay } from 'es-toolkit/promise'
import { logger } from '#app/core/logging/logger.ts'
import { getBookPreferences } from '#app/database/book-preferences.ts'
import { getPreferences } from '#app/database/preferences.ts'
import { bookDownloadEndpoints } from '#app/features/downloads/endpoints.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { autoDownloadCount, planAutoDownloads, showSourceIsOn } from './auto-download-rules.ts'
import { requestEpisodeDownloads, type StoreAccess } from './endpoints.ts'
import { removeEpisodeFiles } from './episode-files.ts'
import { getPlayableEpisodes } from './episode-queries.ts'
import { episodeForHref } from './episode-rules.ts'
import { listPodcastShowSources, listShowsDownloadingFromServer } from './queries.ts'

/** All shows, or those with these book uuids. */
type PassTarget = 'all' | readonly string[]

const passes = {
  running: null as Promise<void> | null,
  pending: null as PassTarget | null,
  /** Episodes were refused, for instance because the account may not download. */
  hasRefusal: false,
}
export const wereDownloadsRefused = (): boolean => passes.hasRefusal

async function applyShow(store: StoreAccess, bookUuid: string, globalCount: number): Promise<void> {
  const count = autoDownloadCount((await getBookPreferences(bookUuid)).podcastAutoDownload, globalCount)
  if (!count) return
  const episodes = await getPlayableEpisodes(bookUuid)
  const track = store.getState().playback.currentTrack
  const playing = track?.bookUuid === bookUuid ? episodeForHref(episodes, track.relativeUri) : null
  const plan = (newest: number) =>
    planAutoDownloads(episodes, newest, { playingEpisodeId: playing?.episodeId })
  const heard = new Set(episodes.flatMap(({ episodeId, finishedAt }) => (finishedAt ? episodeId : [])))
  await removeEpisodeFiles(
    bookUuid,
    plan(count).remove.filter((id) => heard.has(id)),
  )
  // As many of the newest as there is room for. Older ones that weren't heard go only when these may come
  for (let newest = count; newest; newest--) {
    const { download, remove } = plan(newest)
    if (!download.length) return newest < count ? undefined : removeEpisodeFiles(bookUuid, remove)
    const request = { bookUuid, episodeIds: download, replaced: remove, origin: 'auto' } as const
    const refusal = await requestEpisodeDownloads(store, request)
    if (!refusal) return removeEpisodeFiles(bookUuid, remove)
    passes.hasRefusal = true
    logger.info('[podcasts] auto-download held back', { bookUuid, reason: refusal.code ?? refusal.error })
    if (refusal.code !== 'DOWNLOAD_LIMIT_FULL' && refusal.code !== 'DISK_FULL') return
  }
}

async function runPass(store: StoreAccess, target: PassTarget): Promise<void> {
  const { podcasts } = await getPreferences()
  if (target === 'all') passes.hasRefusal = false
  if (!podcasts.enabled) return
  for (const show of await listPodcastShowSources()) {
    const { bookUuid } = show
    if ((target !== 'all' && !target.includes(bookUuid)) || !showSourceIsOn(show)) continue
    await applyShow(store, bookUuid, autoDownloadCount(podcasts.autoDownload)).catch((error: unknown) =>
      logger.warn('[podcasts] auto-download failed for a show', { bookUuid, error: syncErrorMessage(error) }),
    )
    await delay(0)
  }
}

async function runPendingPasses(store: StoreAccess): Promise<void> {
  while (passes.pending) {
    const target = passes.pending
    passes.pending = null
    await runPass(store, target).catch((error: unknown) =>
      logger.warn('[podcasts] auto-download pass failed', error),
    )
  }
  passes.running = null
}

/** Requests a pass. One runs at a time, and requests during a pass are combined into the next. */
export function requestAutoDownloadPass(store: StoreAccess, target: PassTarget): Promise<void> {
  const { pending } = passes
  passes.pending = pending === 'all' || target === 'all' ? 'all' : [...(pending ?? []), ...target]
  return (passes.running ??= runPendingPasses(store))
}

/** Cancels the pending episodes of one server's shows, or of all with null. Downloaded episodes stay. */
export async function stopShowDownloads(dispatch: AppDispatch, serverUuid: string | null): Promise<void> {
  await passes.running
  for (const bookUuid of await listShowsDownloadingFromServer(serverUuid)) {
    const { error } = await dispatch(
      bookDownloadEndpoints.endpoints.cancelDownload.initiate(
        { bookUuid, format: 'audiobook', comesBack: true },
        { track: false },
      ),
    )
    if (error)
      logger.warn("[podcasts] could not stop a show's download", { bookUuid, error: syncErrorMessage(error) })
    await delay(0)
  }
}
