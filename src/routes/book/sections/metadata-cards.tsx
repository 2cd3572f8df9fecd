import { Fragment, type ReactNode } from 'react'
import { ActivityIndicator, Pressable, ScrollView, View } from 'react-native'
import { DOWNLOAD_STATUS_WORDS } from '#app/features/library/download-status.ts'
import type { HardcoverCardInfo } from '#app/features/reading-accounts/use-tracking-menu.ts'
import { type MetadataCardId, resolveVisibleMetadataCards } from '#app/routes/book/card-order.ts'
import type { MetadataCard } from '#app/routes/book/card-values.ts'
import { useGetGlobalPreferencesQuery } from '#app/store/preference-endpoints.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { RowChevron } from '#app/ui/icons/platform-icons.tsx'
import { actionMenu } from '#app/ui/menus/action-menu.tsx'
import { AndroidMenuButton } from '#app/ui/menus/menu-button.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { GlassCard } from '#app/ui/theme/glass.tsx'
import { CAPITALS, SUCCESS_COLOR } from '#app/ui/theme/platform-classes.ts'
import { cn } from '#app/ui/theme/variants.ts'

export type DownloadCardInfo = {
  status: 'NONE' | 'QUEUED' | 'DOWNLOADING' | 'DOWNLOADED' | 'ERROR'
  progress: number
  /** The names of the formats on the device. */
  formats?: string[]
  serverUnreachable?: boolean
}
export type ServerCardInfo = { name: string; onPress: () => void }
/** The row of small cards under the main buttons, in the user's order. */
export function BookMetadataCards({
  metadataCards,
  downloadCard,
  serverCard,
  hardcoverCard,
  hasGeneratedNarration = false,
  narrationPoster,
  onCustomize,
}: {
  metadataCards: readonly MetadataCard[]
  downloadCard?: DownloadCardInfo | null
  serverCard?: ServerCardInfo | null
  hardcoverCard?: HardcoverCardInfo | null
  hasGeneratedNarration?: boolean
  narrationPoster?: ReactNode
  /** Called with the ids of all cards that this book could show. */
  onCustomize?: (available: MetadataCardId[]) => void
}) {
  const { data: preferences } = useGetGlobalPreferencesQuery()
  const cards = new Map<MetadataCardId, ReactNode>()
  if (downloadCard) cards.set('download', <DownloadCard {...downloadCard} />)
  if (hasGeneratedNarration) cards.set('narration', <NarrationCard poster={narrationPoster} />)
  if (serverCard) cards.set('source', <SourceCard {...serverCard} />)
  if (hardcoverCard) cards.set('hardcover', <HardcoverCard {...hardcoverCard} />)
  for (const card of metadataCards) cards.set(card.id, <ValueCard {...card} />)
  const available = [...cards.keys()]

  return (
    <ScrollView
      horizontal
      directionalLockEnabled
      alwaysBounceVertical={false}
      // A mouse needs the scrollbar to reach the cards beyond the edge
      className="-mx-5 -mt-2 mb-1 grow-0 [scrollbar-width:none] pointer-fine:[scrollbar-width:thin] pointer-fine:[scrollbar-color:var(--color-border)_transparent]"
      contentContainerClassName="grow gap-3 px-5 pt-2 pb-4"
    >
      {resolveVisibleMetadataCards(available, preferences?.bookCards).map((id) => (
        <Fragment key={id}>{cards.get(id)}</Fragment>
      ))}
      {onCustomize && (
        <Pressable
          role="button"
          accessibilityLabel="Customize cards"
          accessibilityHint="Choose which cards appear and their order"
          onPress={() => onCustomize(available)}
          className="border-border hover:bg-foreground/5 min-h-29.5 w-33 grow items-center justify-center gap-1.5 rounded-2xl border border-dashed active:opacity-60"
        >
          <Icon name="slider.horizontal.3" size={22} className="text-muted-foreground" />
          <Text variant="muted" className="text-xs font-medium">
            Customize
          </Text>
        </Pressable>
      )}
    </ScrollView>
  )
}

const Card = ({
  label,
  opens = false,
  children,
}: {
  label: string
  opens?: boolean
  children?: ReactNode
}) => (
  <GlassCard className={cn('min-h-29.5 min-w-33 grow p-3', opens && 'max-w-48')}>
    <View className="flex-row items-center justify-center gap-0.5">
      <Text variant="muted" className={cn('text-2xs text-center font-medium', CAPITALS)}>
        {label}
      </Text>
      {opens && <RowChevron size={13} />}
    </View>
    <View className="grow items-center justify-center gap-0.5">{children}</View>
  </GlassCard>
)
const BigValue = ({ children }: { children: string }) => (
  <Text numberOfLines={2} className="text-center text-[1.75rem] leading-[1.15] font-semibold">
    {children}
  </Text>
)
const Caption = ({ children }: { children: string }) => (
  <Text variant="muted" numberOfLines={2} className="text-center text-xs">
    {children}
  </Text>
)
const Name = ({ children }: { children: string }) => (
  <Text numberOfLines={2} className="text-center text-sm font-semibold">
    {children}
  </Text>
)

const ValueCard = ({ label, primary, secondary, lines }: MetadataCard) => (
  <Card label={label}>
    {lines?.map((line) => (
      <Name key={line}>{line}</Name>
    ))}
    {!!primary && <BigValue>{primary}</BigValue>}
    {!!secondary && <Caption>{secondary}</Caption>}
  </Card>
)

const DOWNLOAD_FACES = {
  ERROR: {
    label: DOWNLOAD_STATUS_WORDS.error,
    icon: 'exclamationmark.triangle.fill',
    tint: 'text-destructive',
  },
  QUEUED: { label: DOWNLOAD_STATUS_WORDS.queued, icon: 'clock', tint: 'text-muted-foreground' },
  DOWNLOADED: {
    label: DOWNLOAD_STATUS_WORDS.downloaded,
    icon: 'checkmark.circle.fill',
    tint: SUCCESS_COLOR,
  },
  NONE: { label: 'Storage', icon: 'cloud', tint: 'text-muted-foreground' },
  UNREACHABLE: { label: 'Unavailable', icon: 'exclamationmark.triangle', tint: 'text-amber-600' },
}

function DownloadCard({ status, progress, formats = [], serverUnreachable }: DownloadCardInfo) {
  if (status === 'DOWNLOADING')
    return (
      <Card label={DOWNLOAD_STATUS_WORDS.downloading}>
        <ActivityIndicator aria-hidden size="small" colorClassName="accent-primary" />
        <BigValue>{`${progress}%`}</BigValue>
      </Card>
    )
  const { label, icon, tint } =
    DOWNLOAD_FACES[status === 'NONE' && serverUnreachable ? 'UNREACHABLE' : status]
  return (
    <Card label={label}>
      <Icon name={icon} size={30} className={tint} />
      {status === 'DOWNLOADED' &&
        formats.length > 1 &&
        formats.map((word) => <Caption key={word}>{word}</Caption>)}
    </Card>
  )
}

const NarrationCard = ({ poster }: { poster: ReactNode }) => (
  <Card label="Narration">
    {poster ? (
      <View className="mt-1 size-18 overflow-hidden rounded-lg">{poster}</View>
    ) : (
      <>
        <Icon name="headphones" size={30} />
        <Caption>TTS</Caption>
      </>
    )}
  </Card>
)

const SourceCard = ({ name, onPress }: ServerCardInfo) => (
  <Pressable
    role="button"
    accessibilityLabel={`Source: ${name}`}
    accessibilityHint={name.endsWith('Sources') ? 'Opens the Formats tab' : "Opens this server's details"}
    onPress={onPress}
    className="rounded-2xl active:opacity-70"
  >
    <Card label="Source" opens>
      <Name>{name}</Name>
    </Card>
  </Pressable>
)

function HardcoverCard(card: HardcoverCardInfo) {
  const menu = actionMenu([
    { title: 'Hardcover Match…', icon: 'link', run: card.onMatch },
    { title: 'Rate and Review…', icon: 'star', run: card.onRate },
    { title: 'Send Progress Now', icon: 'arrow.up.circle', run: card.onSendProgress },
    { title: 'Get Progress from Hardcover…', icon: 'arrow.down.circle', run: card.onGetProgress },
    card.dontTrack
      ? { title: 'Sync with Hardcover', icon: 'arrow.up.circle', run: card.onToggleSync }
      : {
          title: "Don't Sync with Hardcover",
          icon: 'eye.slash',
          destructive: true,
          run: card.onToggleSync,
        },
  ])
  return (
    <AndroidMenuButton {...menu}>
      <Pressable
        role="button"
        accessibilityLabel={`Hardcover: ${card.primary}`}
        accessibilityHint="Shows the Hardcover actions for this book"
        className="rounded-2xl active:opacity-70"
      >
        <Card label="Hardcover" opens>
          <Name>{card.primary}</Name>
          {!!card.secondary && <Caption>{card.secondary}</Caption>}
        </Card>
      </Pressable>
    </AndroidMenuButton>
  )
}
