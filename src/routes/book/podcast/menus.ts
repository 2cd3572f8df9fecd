import {
  autoDownloadLabel,
  PODCAST_AUTO_DOWNLOAD_CHOICES,
} from '#app/features/podcasts/auto-download-rules.ts'
import { type MenuConfig, type MenuItem, systemIcon } from '#app/ui/menus/menu-config.ts'
import type { EpisodeRowModel } from './episode-format.ts'

export const AUTO_DOWNLOAD_KEY_PREFIX = 'auto-download:'

const item = (actionKey: string, actionTitle: string, icon: string): MenuItem => ({
  actionKey,
  actionTitle,
  ...systemIcon(icon),
})
const destructive = (menuItem: MenuItem): MenuItem => ({ ...menuItem, menuAttributes: ['destructive'] })

const STOP_DOWNLOAD = item('stop-download', 'Stop Downloading', 'xmark.circle')
const DOWNLOAD_ITEMS = {
  NONE: item('download', 'Download Episode', 'arrow.down.circle'),
  WANTED: STOP_DOWNLOAD,
  DOWNLOADING: STOP_DOWNLOAD,
  DOWNLOADED: destructive(item('remove-download', 'Remove Download', 'trash')),
}

export const episodeMenuConfig = ({ title, played, download }: EpisodeRowModel): MenuConfig => ({
  menuTitle: title,
  menuItems: [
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
  menuTitle: 'Podcast',
  menuItems: [
    item('podcast-settings', 'Podcast Settings', 'gearshape'),
    ...(show.hasUnplayed ? [item('mark-all-played', 'Mark All as Played', 'checkmark.circle')] : []),
    {
      type: 'menu',
      menuTitle: 'Auto-Download',
      ...systemIcon('arrow.down.circle'),
      menuItems: PODCAST_AUTO_DOWNLOAD_CHOICES.map((count) => ({
        actionKey: `${AUTO_DOWNLOAD_KEY_PREFIX}${count}`,
        actionTitle: autoDownloadLabel(count),
        menuState: count === show.autoDownload ? 'on' : 'off',
      })),
    },
    item('refresh', 'Refresh Episodes', 'arrow.clockwise'),
    ...(show.hasDownloads ? [destructive(item('remove-downloads', 'Remove Downloads', 'trash'))] : []),
  ],
})
