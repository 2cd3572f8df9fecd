import { useSyncExternalStore } from 'react'
import { ActivityIndicator, Modal, View } from 'react-native'
import { restartAfterRestore } from '#app/features/backup/restart.ts'
import { currentDialog, onDialogChange } from '#app/platform/display/dialogs.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { Icon } from '#app/ui/icons/icon.tsx'
import { ProgressBar } from '#app/ui/messages/progress-bar.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { cloudRestore, type CloudRestoreState } from './restore-state.ts'
import { RESTORE_FLOW_STAGES, type RestoreProgress } from './restore-texts.ts'

function Stages({ stage: current, detail, fraction }: RestoreProgress) {
  const reached = RESTORE_FLOW_STAGES.findIndex(({ stage }) => stage === current)
  return (
    <View aria-live="polite" className="gap-3">
      {RESTORE_FLOW_STAGES.map(({ stage, label }, at) => (
        <View key={stage} className="flex-row gap-3">
          <View className="size-5 items-center justify-center">
            {at === reached ? (
              <ActivityIndicator aria-hidden size="small" />
            ) : (
              <Icon
                size={18}
                name={at < reached ? 'checkmark.circle.fill' : 'circle'}
                className={at < reached ? 'text-primary' : 'text-muted-foreground'}
              />
            )}
          </View>
          <View className="flex-1 gap-1">
            <Text
              className={cn(
                'text-sm',
                at === reached ? 'font-medium' : 'text-muted-foreground',
                at > reached && 'opacity-50',
              )}
            >
              {label}
            </Text>
            {at === reached && !!detail && (
              <Text variant="muted" className="text-xs">
                {detail}
              </Text>
            )}
            {at === reached && fraction !== undefined && (
              <>
                <ProgressBar progress={fraction * 100} accessibilityLabel="Download progress" />
                <Text variant="muted" className="text-xs">
                  {Math.round(fraction * 100)}%
                </Text>
              </>
            )}
          </View>
        </View>
      ))}
    </View>
  )
}

export function RestoreFromICloudModal({ state }: { state: Exclude<CloudRestoreState, { kind: 'idle' }> }) {
  // This dialog may load after the first question of the restore, and would cover it
  if (useSyncExternalStore(onDialogChange, currentDialog)) return null
  const title = state.kind === 'done' ? state.title : 'Restoring from iCloud'
  function dismiss() {
    if (state.kind !== 'done') return
    cloudRestore.set({ kind: 'idle' })
    if (state.action) void restartAfterRestore()
  }
  return (
    <Modal transparent animationType="fade" aria-label={title} onRequestClose={dismiss}>
      <View className="flex-1 items-center justify-center bg-black/40 p-6">
        <View className="bg-popover w-full max-w-sm gap-4 rounded-3xl p-6">
          {state.kind === 'done' && (
            <Icon
              size={40}
              name={state.ok ? 'checkmark.circle.fill' : 'exclamationmark.triangle.fill'}
              className={cn('self-center', state.ok ? 'text-primary' : 'text-destructive')}
            />
          )}
          <Text role="heading" className="text-center text-lg font-semibold">
            {title}
          </Text>
          <Text variant="muted" className="text-center text-sm">
            {state.kind === 'done'
              ? state.body
              : 'Keep Lectern Voduro open. A large backup can take a few minutes to come down from iCloud.'}
          </Text>
          {state.kind === 'done' ? (
            <Button onPress={dismiss}>
              <Text>{state.action ?? 'Done'}</Text>
            </Button>
          ) : (
            <Stages {...state.progress} />
          )}
        </View>
      </View>
    </Modal>
  )
}
