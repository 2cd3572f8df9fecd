import { useCallback, useDeferredValue, useMemo, useState } from 'react'
import { Pressable, useWindowDimensions, View } from 'react-native'
import { nativePlayer } from '#app/core/native/native-player.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { openPodcastSettings } from '#app/features/book-menu/use-book-menu.ts'
import { getCurrentTrack, getIsPlaying } from '#app/features/playback/selectors.ts'
import { autoDownloadLabel } from '#app/features/podcasts/auto-download-rules.ts'
import { useGetPodcastEpisodesQuery } from '#app/features/podcasts/endpoints.ts'
import type { ShownEpisode } from '#app/features/podcasts/episode-queries.ts'
import { episodeForHref } from '#app/features/podcasts/episode-rules.ts'
import { useAutoDownloadCount } from '#app/features/podcasts/use-auto-download-count.ts'
import { useGetEntryNotesQuery } from '#app/features/reader/contents/endpoints.ts'
import type { NoteRow } from '#app/features/reader/contents/entry-notes.ts'
import { BookDetailsHeaderMenu, BookDetailsScreenShell } from '#app/routes/book/frame.tsx'
import { BookHeroSection } from '#app/routes/book/sections/hero.tsx'
import { useAppDispatch, useAppSelector } from '#app/store/hooks.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { useHapticsSetting } from '#app/ui/controls/haptics.ts'
import { coverWidthForHeight } from '#app/ui/covers/cover-metrics.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { heroCoverMaxHeight } from '#app/ui/layout/layout-metrics.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { usePullRefresh } from '#app/ui/lists/pull-refresh.ts'
import { Text } from '#app/ui/text/text.tsx'
import { type EpisodeRowModel, episodeRowModel, plainEpisodeText, showSummaryLine } from './episode-format.ts'
import { PodcastEpisodeRow } from './episode-row.tsx'
import { showMenuConfig } from './menus.ts'
import { canResume, createShowActions, isDownloaded, isUnplayed } from './show-actions.ts'

const ROWS_IN_VIEW = 8
const FIRST_ROWS = 50
const MORE_ROWS = 100
const MIN_COVER_HEIGHT = 175
const NO_EPISODES: ShownEpisode[] = []

function buildRows(episodes: readonly ShownEpisode[], downloading: boolean) {
  const now = Date.now()
  return episodes.map((episode) => episodeRowModel(episode, { now, downloading }))
}

function Description({ text }: { text: string }) {
  const [expanded, setExpanded] = useState(false)
  return (
    <Pressable
      role="button"
      aria-expanded={expanded}
      accessibilityHint={expanded ? 'Shows less' : 'Shows the whole description'}
      onPress={() => setExpanded(!expanded)}
      className="mb-6"
    >
      <Text numberOfLines={expanded ? undefined : 3}>{text}</Text>
    </Pressable>
  )
}

/** Lists those in the episodes that can be played. */
function Bookmarks({
  bookUuid,
  episodes,
  onOpen,
}: {
  bookUuid: string
  episodes: readonly ShownEpisode[]
  onOpen: (row: NoteRow) => void
}) {
  const { currentData: notes } = useGetEntryNotesQuery({ bookUuid })
  const rows = notes?.bookmarks.filter(({ locator }) => episodeForHref(episodes, locator.href)) ?? []
  return (
    rows.length > 0 && (
      <ListSection header="Bookmarks">
        {rows.map((row) => (
          <ListRow key={row.uuid} title={row.title} icon="bookmark" onPress={() => onOpen(row)} />
        ))}
      </ListSection>
    )
  )
}

/** The book page of a podcast show. */
export function PodcastDetailScreen({ book }: { book: EntryBook }) {
  const { uuid: bookUuid, podcast } = book
  const dispatch = useAppDispatch()
  const { impactAsync } = useHapticsSetting()
  const { width, height } = useWindowDimensions()
  const { currentData: episodes = NO_EPISODES, isLoading } = useGetPodcastEpisodesQuery({ bookUuid })
  const autoDownload = useAutoDownloadCount(bookUuid)
  const track = useAppSelector(getCurrentTrack)
  const heard = track?.bookUuid === bookUuid ? track : null
  const playing = useAppSelector(getIsPlaying) && !!heard
  const [rowCount, setRowCount] = useState(FIRST_ROWS)

  const downloading = ['DOWNLOADING', 'QUEUED'].includes(book.audiobook?.downloadStatus ?? '')
  // The rows outside the window are rendered later
  const drawnCount = Math.max(ROWS_IN_VIEW, useDeferredValue(episodes.length && rowCount, 0))
  const rows = useMemo(
    () => buildRows(episodes.slice(0, drawnCount), downloading),
    [episodes, drawnCount, downloading],
  )
  const currentEpisode = episodeForHref(episodes, heard?.relativeUri)
  const actions = useMemo(
    () => createShowActions({ book, episodes, heard }, dispatch),
    [book, episodes, heard, dispatch],
  )
  const menuConfig = useMemo(
    () =>
      showMenuConfig({
        hasUnplayed: episodes.some(isUnplayed),
        hasDownloads: episodes.some(isDownloaded),
        autoDownload,
      }),
    [episodes, autoDownload],
  )
  const { refreshing, onRefresh } = usePullRefresh(actions.refresh)
  const openRow = useCallback(
    (row: EpisodeRowModel) => {
      void impactAsync('light')
      actions.openRow(row)
    },
    [actions, impactAsync],
  )

  function pressPrimary() {
    void impactAsync('medium')
    if (playing) void nativePlayer.pause()
    else actions.play()
  }

  const resumes = canResume(book)
  const idleLabel = resumes ? 'Resume' : 'Play'
  const label = playing ? 'Pause' : idleLabel
  const description = plainEpisodeText(book.description)
  const coverHeight = Math.round(
    Math.min(heroCoverMaxHeight(width), Math.max(MIN_COVER_HEIGHT, height * 0.3)),
  )
  return (
    <>
      <BookDetailsHeaderMenu menuConfig={menuConfig} onPressMenuItem={actions.runShowAction} />
      <BookDetailsScreenShell refreshing={refreshing} onRefresh={() => void onRefresh()}>
        <BookHeroSection book={book} heroCoverWidth={coverWidthForHeight(coverHeight)} />
        <Text variant="muted" className="-mt-3 mb-4 text-center">
          {showSummaryLine({
            showType: podcast?.showType ?? 'episodic',
            episodeCount: episodes.length || (podcast?.episodeCount ?? 0),
            unplayedCount: podcast?.unplayedCount ?? 0,
          })}
        </Text>
        <Button
          size="lg"
          className="mb-6 w-full gap-2"
          accessibilityLabel={label}
          disabled={!playing && !resumes && !episodes.length}
          onPress={pressPrimary}
        >
          <Icon name={playing ? 'pause.fill' : 'play.fill'} size={18} className="text-primary-foreground" />
          <Text>{label}</Text>
        </Button>
        <ListSection>
          <ListRow
            title="Podcast Settings"
            subtitle={`Auto-Download: ${autoDownloadLabel(autoDownload)}`}
            onPress={() => openPodcastSettings(bookUuid)}
          />
        </ListSection>
        {description && <Description text={description} />}
        <Bookmarks bookUuid={bookUuid} episodes={episodes} onOpen={(row) => actions.openBookmark(row)} />
        <Text role="heading" aria-level={2} variant="h4">
          Episodes
        </Text>
        {!rows.length && !isLoading && (
          <Text variant="muted" className="py-4">
            No episodes yet. Episodes appear once your server has them.
          </Text>
        )}
        <View role="list" aria-label="Episodes">
          {rows.map((row) => (
            <PodcastEpisodeRow
              key={row.episodeId}
              row={row}
              isCurrent={row.episodeId === currentEpisode?.episodeId}
              isPlaying={playing}
              onOpen={openRow}
              onMenuAction={actions.runEpisodeAction}
            />
          ))}
        </View>
        {episodes.length > rowCount && (
          <Button
            variant="ghost"
            className="mt-2"
            accessibilityLabel="Show more episodes"
            onPress={() => setRowCount(rowCount + MORE_ROWS)}
          >
            <Text>Show More Episodes</Text>
          </Button>
        )}
      </BookDetailsScreenShell>
    </>
  )
}
