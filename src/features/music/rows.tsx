import { type ReactNode, useState } from 'react'
import { Pressable, View } from 'react-native'
import { detailLine, formatSongDuration, type SourceItem, type SourceTrack } from '#app/lib/music/records.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { useHapticsSetting } from '#app/ui/controls/haptics.ts'
import { IconButton } from '#app/ui/controls/icon-button.tsx'
import { CachedImage } from '#app/ui/covers/cached-image.tsx'
import { Icon } from '#app/ui/icons/icon.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'

const KIND_LABELS = { artist: 'Artist', album: 'Album', playlist: 'Playlist' }
const ROW_CLASS = 'min-h-11 flex-row items-center gap-3 py-1 active:opacity-60'
/**
 * How many rows to add at a time. A library can have thousands of artists, each with a picture, and the rows aren't in
 * a virtualised list because the sheet has its own scroll view.
 */
const ROWS_AT_ONCE = 100

export const MusicArtwork = ({ url, size = 48 }: { url?: string | null; size?: number }) => (
  <View
    aria-hidden
    className="bg-muted items-center justify-center overflow-hidden rounded-lg"
    style={{ width: size, height: size }}
  >
    <Icon name="music.note" size={size / 2.5} className="text-muted-foreground" />
    {!!url && <CachedImage uri={url} style={{ position: 'absolute', width: size, height: size }} />}
  </View>
)

export const MusicNote = ({ children }: { children: string }) => <Text variant="muted">{children}</Text>

export const MusicError = ({ text }: { text: string | undefined }) =>
  !!text && (
    <Text role="alert" className="text-destructive text-sm">
      {text}
    </Text>
  )

export const TwoLines = ({ title, detail, accent }: { title: string; detail: string; accent?: boolean }) => (
  <View className="min-w-0 flex-1">
    <Text numberOfLines={1} className={cn('font-medium', accent && 'text-primary')}>
      {title}
    </Text>
    <Text variant="muted" numberOfLines={1}>
      {detail}
    </Text>
  </View>
)

type NavigationRowProps = {
  title: string
  icon: string
  endIcon?: string | null
  selected?: boolean
  onPress: () => void
}

export const MusicNavigationRow = ({
  title,
  icon,
  endIcon = 'chevron.right',
  selected,
  onPress,
}: NavigationRowProps) => (
  <Pressable
    role="button"
    accessibilityLabel={title}
    aria-current={selected}
    className={ROW_CLASS}
    onPress={() => onPress()}
  >
    <Icon name={icon} size={20} className="text-primary" />
    <Text className="flex-1">{title}</Text>
    {!!endIcon && <Icon name={endIcon} size={14} className="text-muted-foreground" />}
  </Pressable>
)

function Section<Row>({
  title,
  rows,
  draw,
}: {
  title: string
  rows: readonly Row[]
  draw: (row: Row, index: number) => ReactNode
}) {
  const [shown, setShown] = useState(ROWS_AT_ONCE)
  return (
    <View className="gap-1">
      <Text
        role="heading"
        aria-level={3}
        className="text-muted-foreground text-xs font-semibold tracking-wider uppercase"
      >
        {title}
      </Text>
      {rows.length ? rows.slice(0, shown).map(draw) : <MusicNote>No songs.</MusicNote>}
      {rows.length > shown && (
        <Button variant="ghost" onPress={() => setShown(shown + ROWS_AT_ONCE)}>
          <Text className="text-primary">Show More</Text>
        </Button>
      )}
    </View>
  )
}

type ItemActions = { onOpen: (item: SourceItem) => void; onPlay: (item: SourceItem) => void }

function SourceItemRow({ item, onOpen, onPlay }: ItemActions & { item: SourceItem }) {
  const { selectionAsync } = useHapticsSetting()
  const detail = detailLine(KIND_LABELS[item.kind], item.subtitle)
  return (
    <View className="flex-row items-center">
      <Pressable
        role="button"
        accessibilityLabel={`${item.title}, ${detail}`}
        accessibilityHint="Double tap to open"
        className={cn(ROW_CLASS, 'flex-1')}
        onPress={() => onOpen(item)}
      >
        <MusicArtwork url={item.artworkUrl} />
        <TwoLines title={item.title} detail={detail} />
      </Pressable>
      <IconButton
        icon="play.circle"
        iconSize={24}
        iconClassName="text-primary"
        className="rounded-full"
        accessibilityLabel={`Play ${item.title}`}
        onPress={() => {
          void selectionAsync()
          onPlay(item)
        }}
      />
    </View>
  )
}

function SourceTrackRow({
  track,
  current,
  onPress,
}: {
  track: SourceTrack
  current: boolean
  onPress: () => void
}) {
  const { selectionAsync } = useHapticsSetting()
  const detail = detailLine(track.artist, track.album, formatSongDuration(track.durationSeconds))
  return (
    <Pressable
      role="button"
      accessibilityLabel={`${track.title}, ${detail}`}
      accessibilityHint="Double tap to play"
      aria-current={current}
      className={ROW_CLASS}
      onPress={() => {
        void selectionAsync()
        onPress()
      }}
    >
      <MusicArtwork url={track.artworkUrl} />
      <TwoLines title={track.title} detail={detail} accent={current} />
      {current && <Icon name="speaker.wave.2.fill" size={18} className="text-primary" />}
    </Pressable>
  )
}

export const ItemSection = ({
  title,
  items,
  ...actions
}: ItemActions & { title: string; items: readonly SourceItem[] }) =>
  items.length > 0 && (
    <Section
      title={title}
      rows={items}
      draw={(item) => <SourceItemRow key={item.id} item={item} {...actions} />}
    />
  )

type TrackSectionProps = {
  title: string
  tracks: readonly SourceTrack[]
  currentId?: string
  onPlay: (index: number) => void
}

export const TrackSection = ({ title, tracks, currentId, onPlay }: TrackSectionProps) => (
  <Section
    title={title}
    rows={tracks}
    // By position, because a playlist can contain a song twice
    draw={(track, index) => (
      <SourceTrackRow
        key={index}
        track={track}
        current={track.id === currentId}
        onPress={() => onPlay(index)}
      />
    )}
  />
)
