import { skipToken } from '@reduxjs/toolkit/query'
import { clamp } from 'es-toolkit/math'
import { Pressable, View } from 'react-native'
import { isWifiRefusal } from '#app/core/network-policy.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { useGetBookQuery } from '#app/features/library/book-endpoints.ts'
import { toExactPercent } from '#app/features/library/creation-view.ts'
import { isDownloadActive } from '#app/features/library/download-status.ts'
import { useRequestReadaloudSwapMutation } from '#app/features/readalouds/endpoints.ts'
import { confirmReplacedRecording, useReadaloudSwapOffer } from '#app/features/readalouds/swap-offer.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { ProgressLine } from './pieces.tsx'
import {
  type ServerReadaloud,
  type ReadaloudVariant,
  STATUS_COLOR_TOKENS,
  getReadaloudVariant,
  processingBannerText,
  swapReplacesText,
} from './readaloud-status.ts'

const PANEL = 'mb-4 gap-2 rounded-2xl px-4 py-3'

export function ReadaloudStatusBadge({ variant, label }: { variant: ReadaloudVariant; label: string }) {
  const { background, text } = STATUS_COLOR_TOKENS[variant]
  return (
    <View className={cn('rounded-full px-2 py-0.5', background)}>
      <Text className={cn('text-2xs font-semibold tracking-wide', text)}>{label}</Text>
    </View>
  )
}

export function ReadaloudProcessingBanner({ readaloud }: { readaloud: ServerReadaloud }) {
  const { background, text, bar } = STATUS_COLOR_TOKENS[getReadaloudVariant(readaloud.status)]
  return (
    <View className={cn(PANEL, background)}>
      <Text className={cn('text-sm font-medium', text)}>{processingBannerText(readaloud)}</Text>
      {readaloud.status === 'PROCESSING' && typeof readaloud.stageProgress === 'number' && (
        <ProgressLine percent={toExactPercent(readaloud.stageProgress)} className={bar} />
      )}
    </View>
  )
}

/** Offers to replace the downloaded ebook and audiobook with the readaloud that holds both. */
export function ReadaloudSwapBanner({ book }: { book: EntryBook }) {
  const { eligible, holderUuid, replacesFormats, readaloudDownloadStatus, readaloudDownloadProgress } =
    useReadaloudSwapOffer(book)
  const { currentData: linkedHolder } = useGetBookQuery(
    holderUuid && holderUuid !== book.uuid ? { uuid: holderUuid } : skipToken,
  )
  const [requestSwap] = useRequestReadaloudSwapMutation()
  if (!eligible || !holderUuid) return null

  if (isDownloadActive(readaloudDownloadStatus)) {
    // A download that was started in the Formats tab is shown there
    if (!(linkedHolder ?? book).readaloud?.swapRequestedAt) return null
    const percent = clamp(readaloudDownloadProgress, 0, 100)
    return (
      <View className={cn(PANEL, 'bg-primary/10')}>
        <Text className="text-sm font-medium">{`Preparing readaloud… ${Math.round(percent)}%`}</Text>
        <ProgressLine percent={percent} />
      </View>
    )
  }
  const swap = async (replacesRecording = false): Promise<void> => {
    const { error } = await requestSwap({ holderUuid, replacesRecording })
    // The download request shows its own alert without Wi-Fi
    if (!error || isWifiRefusal(error)) return
    if ('error' in error && error.code === 'REPLACES_RECORDING') {
      if (await confirmReplacedRecording(error.error)) await swap(true)
      return
    }
    const reason = 'error' in error ? error.error : error.message
    await showAlert('Swap not started', reason || 'Could not start the readaloud download.')
  }
  const replaces = swapReplacesText(replacesFormats)
  return (
    <Pressable
      role="button"
      accessibilityLabel="Swap to readaloud"
      accessibilityHint={replaces}
      onPress={() => void swap()}
      className={cn(PANEL, 'bg-primary/10 flex-row items-center active:opacity-70')}
    >
      <View className="min-w-0 flex-1">
        <Text className="text-sm font-semibold">Read along with a synced readaloud</Text>
        <Text variant="muted" className="text-xs">
          {replaces}
        </Text>
      </View>
      <Text className="text-primary text-sm font-semibold">Swap</Text>
    </Pressable>
  )
}
