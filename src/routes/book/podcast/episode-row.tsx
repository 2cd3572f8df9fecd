import { memo, useMemo } from 'react'
import { Pressable, View } from 'react-native'
import { Icon } from '#app/ui/icons/icon.tsx'
import { AndroidMenuButton } from '#app/ui/menus/menu-button.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { DOWNLOAD_MARKS, type EpisodeRowModel } from './episode-format.ts'
import { episodeMenuConfig } from './menus.ts'

type Props = {
  row: EpisodeRowModel
  /** The episode is the player's current track. */
  isCurrent: boolean
  isPlaying: boolean
  onOpen: (row: EpisodeRowModel) => void
  onMenuAction: (row: EpisodeRowModel, actionKey: string) => void
}

export const PodcastEpisodeRow = memo(function PodcastEpisodeRow({
  row,
  isCurrent,
  isPlaying,
  onOpen,
  onMenuAction,
}: Props) {
  const menuConfig = useMemo(() => episodeMenuConfig(row), [row])
  const mark = DOWNLOAD_MARKS[row.download]
  return (
    <View role="listitem" className="border-foreground/12 flex-row items-center gap-1 border-b">
      <Pressable
        role="button"
        accessibilityLabel={row.accessibilityLabel}
        accessibilityHint="Plays this episode"
        onPress={() => onOpen(row)}
        className="min-w-0 flex-1 gap-1 py-3 active:opacity-60"
      >
        <View className="flex-row items-center gap-1.5">
          {isCurrent && (
            <Icon
              name={isPlaying ? 'speaker.wave.2.fill' : 'pause.fill'}
              accessibilityLabel={isPlaying ? 'Now playing' : 'Paused'}
              size={13}
              className="text-primary"
            />
          )}
          <Text variant="muted" numberOfLines={1} className="shrink text-xs">
            {row.detail}
          </Text>
        </View>
        <Text numberOfLines={2} className={cn('font-medium', row.played && 'text-muted-foreground')}>
          {row.title}
        </Text>
        {row.fraction !== null && (
          <View className="bg-foreground/12 mt-1 h-1 w-24 overflow-hidden rounded-full">
            <View className="bg-primary h-full" style={{ width: `${Math.round(row.fraction * 100)}%` }} />
          </View>
        )}
      </Pressable>
      {mark && (
        <Icon name={mark.icon} accessibilityLabel={mark.label} size={18} className="text-muted-foreground" />
      )}
      <AndroidMenuButton
        menuConfig={menuConfig}
        onPressMenuItem={(actionKey) => onMenuAction(row, actionKey)}
      >
        <Pressable
          role="button"
          accessibilityLabel={`More for ${row.title}`}
          className="size-11 items-center justify-center rounded-full active:opacity-60"
        >
          <Icon name="ellipsis" size={20} className="text-muted-foreground" />
        </Pressable>
      </AndroidMenuButton>
    </View>
  )
})
