import { ActivityIndicator, View } from 'react-native'
import type { EntryNarrationJob } from '#app/features/book-menu/narration-action.ts'
import { selectTtsGeneration, type TtsState } from '#app/features/narration/slice.ts'
import { ttsGenerationCancelRequested } from '#app/store/actions.ts'
import { useAppDispatch, useAppSelector } from '#app/store/hooks.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { GlassCard } from '#app/ui/theme/glass.tsx'

function narrationProgressLine(job: EntryNarrationJob, generation: TtsState): string {
  if (generation.waitsForRoom === job.bookUuid) return 'Waiting for free space on this device'
  const isRunning = generation.bookUuid === job.bookUuid
  if (!isRunning && generation.phase === 'generating') return 'Waiting for another book’s audio to finish'
  const { chaptersDone, chaptersTotal } = isRunning ? generation : job
  return chaptersTotal ? `Chapter ${chaptersDone ?? 0} of ${chaptersTotal}` : 'Preparing chapters…'
}

/** Shows the progress of a narration that this device generates, or why it failed. */
export function NarrationJobCard({ job, onRetry }: { job: EntryNarrationJob; onRetry?: () => void }) {
  const dispatch = useAppDispatch()
  const progressLine = useAppSelector((state) => narrationProgressLine(job, selectTtsGeneration(state)))
  const cancel = () => dispatch(ttsGenerationCancelRequested({ bookUuid: job.bookUuid }))

  if (job.status === 'GENERATING')
    return (
      <GlassCard
        testID="create-narration-progress"
        className="mb-4 flex-row items-center gap-3 py-2.5 ps-4 pe-2"
      >
        <ActivityIndicator aria-hidden colorClassName="accent-primary" />
        <View className="min-w-0 flex-1">
          <Text className="text-sm font-semibold">Generating audio</Text>
          <Text variant="muted" className="text-xs">
            {progressLine}
          </Text>
        </View>
        <Button
          variant="link"
          size="sm"
          hitSlop={8}
          accessibilityLabel="Stop generating audio"
          onPress={cancel}
        >
          <Text>Cancel</Text>
        </Button>
      </GlassCard>
    )
  if (job.status !== 'ERROR') return null
  return (
    <GlassCard testID="create-narration-failed" className="mb-4 gap-1 p-4">
      <Text className="text-destructive text-sm font-semibold">Generating audio failed</Text>
      {!!job.error && (
        <Text variant="muted" className="text-xs">
          {job.error}
        </Text>
      )}
      <View className="mt-2 flex-row gap-2">
        {onRetry && (
          <Button size="sm" onPress={onRetry}>
            <Text>Retry</Text>
          </Button>
        )}
        <Button size="sm" variant="outline" onPress={cancel}>
          <Text>Discard</Text>
        </Button>
      </View>
    </GlassCard>
  )
}
