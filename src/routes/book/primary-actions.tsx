import { Pressable, View } from 'react-native'
import type { ModeDownload } from '#app/features/library/open-targets.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { useHapticsSetting } from '#app/ui/controls/haptics.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { useColorTheme } from '#app/ui/theme/color-theme.ts'
import { GlassCard } from '#app/ui/theme/glass.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { DownloadProgressRing } from './sections/progress-ring.tsx'
import type { PrimaryActionsProps } from './use-primary-actions.ts'

const LABEL = 'shrink text-center text-lg font-semibold'

/** One wide button, or Read and Listen side by side. */
export function BookPrimaryActions(props: PrimaryActionsProps) {
  const { isAudioPlaying, dualLabels, primaryDownload } = props
  const { impactAsync } = useHapticsSetting()
  const { dark } = useColorTheme()
  const withImpact = (action: () => void) => () => {
    void impactAsync('medium')
    action()
  }

  if (props.showDualModeActions)
    return (
      <View className="mb-5 w-full max-w-120 flex-row gap-3 self-center">
        <Button
          accessibilityLabel={dualLabels.read}
          onPress={withImpact(props.onOpenReadAction)}
          className="h-14 flex-1 rounded-full"
        >
          <DownloadMark download={props.readDownload} className="text-primary-foreground" />
          <Text numberOfLines={1} className={LABEL}>
            {dualLabels.read}
          </Text>
        </Button>
        <Button
          variant="outline"
          accessibilityLabel={dualLabels.listen}
          onPress={withImpact(isAudioPlaying ? props.onPauseAction : props.onOpenListenAction)}
          className="h-14 flex-1 rounded-full"
        >
          {isAudioPlaying ? (
            <Icon name="pause.fill" size={22} />
          ) : (
            <DownloadMark download={props.listenDownload} />
          )}
          <Text numberOfLines={1} className={LABEL}>
            {dualLabels.listen}
          </Text>
        </Button>
      </View>
    )

  if (!props.primaryActionLabel) return null
  const label = isAudioPlaying ? 'Pause' : props.primaryActionLabel
  const showsPlay = props.primaryActionHasPlayIcon && primaryDownload.kind === 'here'
  return (
    <Pressable
      role="button"
      accessibilityLabel={label}
      onPress={withImpact(isAudioPlaying ? props.onPauseAction : props.onOpenPrimaryAction)}
      className="mb-5 w-full max-w-120 self-center rounded-full transition-transform active:scale-[0.98]"
    >
      <GlassCard
        tone={dark ? 'floating' : 'raised'}
        className="bg-primary min-h-14.5 flex-row items-center justify-center gap-2 rounded-full border-transparent px-6"
      >
        {isAudioPlaying || showsPlay ? (
          <Icon
            name={isAudioPlaying ? 'pause.fill' : 'play.fill'}
            size={28}
            className="text-primary-foreground"
          />
        ) : (
          <DownloadMark download={primaryDownload} className="text-primary-foreground" />
        )}
        <Text numberOfLines={2} className={cn(LABEL, 'text-primary-foreground')}>
          {label}
        </Text>
      </GlassCard>
    </Pressable>
  )
}

function DownloadMark({
  download,
  className = 'text-foreground',
}: {
  download: ModeDownload
  className?: string
}) {
  if (download.kind === 'busy')
    return <DownloadProgressRing percent={download.progress ?? 0} className={className} />
  if (download.kind === 'needs')
    return (
      <Icon name="arrow.down.circle" size={22} accessibilityLabel="Not downloaded" className={className} />
    )
  return (
    download.streams && (
      <Icon
        name="dot.radiowaves.left.and.right"
        size={20}
        accessibilityLabel="Streams"
        className={className}
      />
    )
  )
}
