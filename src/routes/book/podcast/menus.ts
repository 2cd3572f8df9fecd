import {
  autoDownloadLabel,
  PODCAST_AUTO_DOWNLOAD_CHOICES,
} from '#app/features/podcasts/auto-download-rules.ts'
import type { MenuConfig, MenuItem } from '#app/ui/menus/menu-config.ts'
import type { EpisodeRowModel } from './episode-format.ts'

export const AUTO_DOWNLOAD_KEY_PREFIX = 'auto-download:'

const item = (actionKey: string, title: string, icon: string): MenuItem => ({ actionKey, title, icon })
const destructive = (menuItem: MenuItem): MenuItem => ({ ...menuItem, destructive: true })

const STOP_DOWNLOAD = item('stop-download', 'Stop Downloading', 'xmark.circle')
const DOWNLOAD_ITEMS = {
  NONE: item('download', 'Download Episode', 'arrow.down.circle'),
  WANTED: STOP_DOWNLOAD,
  DOWNLOADING: STOP_DOWNLOAD,
  DOWNLOADED: destructive(item('remove-download', 'Remove Download', 'trash')),
}

export const episodeMenuConfig = ({ title, played, download }: EpisodeRowModel): MenuConfig => ({
  title,
  items: [
    played
      ? item('mark-unplayed', 'Mark as Unplayed', 'circle')
      : item('mark-played', 'Mark as Played', 'checkmark.circle'),
    DOWNLOAD_ITEMS[download],
  ],
})

export const showMenuConfig = (show: {
  hasUnplayed: boolean
  hasDownloads: boolean
  autoDownload: number
}): MenuConfig => ({
  title: 'Podcast',
  items: [
    item('podcast-settings', 'Podcast Settings', 'gearshape'),
    ...(show.hasUnplayed ? [item('mark-all-played', 'Mark All as Played', 'checkmark.circle')] : []),
    {
      title: 'Auto-Download',
      icon: 'arrow.down.circle',
      items: PODCAST_AUTO_DOWNLOAD_CHOICES.map((count) => ({
        actionKey: `${AUTO_DOWNLOAD_KEY_PREFIX}${count}`,
        title: autoDownloadLabel(count),
        checked: count === show.autoDownload,
      })),
    },
    item('refresh', 'Refresh Episodes', 'arrow.clockwise'),
    ...(show.hasDownloads ? [destructive(item('remove-downloads', 'Remove Downloads', 'trash'))] : []),
  ],
})
