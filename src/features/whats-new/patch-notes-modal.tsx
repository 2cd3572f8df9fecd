import { Modal, ScrollView, View } from 'react-native'
import { commit, version } from '#app/platform/build-facts.ts'
import { useUpdateGlobalPreferenceMutation } from '#app/store/api/preferences.ts'
import { Button } from '#app/ui/button.tsx'
import { useFocusReturn } from '#app/ui/focus-return.ts'
import { Text } from '#app/ui/text.tsx'
import { closePatchNotes, releases, useDididevIdozur } from './whats-new.ts'

const title = "What's New"

/** Shows what changed in the latest releases, for as long as it's open. */
export function PatchNotesHost() {
  const [update] = useUpdateGlobalPreferenceMutation()
  const dismiss = () => {
    closePatchNotes()
    void update({ name: 'patchNotes', value: { lastSeenVersion: version } })
  }
  return useDididevIdozur().patchNotesVisible && <PatchNotesModal onDismiss={dismiss} />
}

function PatchNotesModal({ onDismiss }: { onDismiss: () => void }) {
  useFocusReturn()
  return (
    <Modal visible transparent animationType="none" onRequestClose={onDismiss} aria-label={title}>
      <View className="flex-1 items-center justify-center bg-black/40 p-5 transition-opacity duration-150 starting:opacity-0">
        <View className="bg-background max-h-3/4 w-full max-w-120 gap-4 rounded-3xl p-5">
          <View className="gap-1">
            <Text role="heading" aria-level={1} variant="h4">
              {title}
            </Text>
            <Text variant="muted" className="text-sm">{`Version ${version} · ${commit}`}</Text>
          </View>
          <ScrollView className="shrink" contentContainerClassName="gap-4">
            {releases.length === 0 && <Text>There are no notes for this version yet.</Text>}
            {releases.map((release) => (
              <View key={release.version} className="gap-1">
                <Text role="heading" aria-level={2} className="font-semibold">
                  {release.version}
                </Text>
                {release.notes.map((note) => (
                  <Text key={note}>{`• ${note}`}</Text>
                ))}
              </View>
            ))}
          </ScrollView>
          <Button onPress={onDismiss}>
            <Text>Continue</Text>
          </Button>
        </View>
      </View>
    </Modal>
  )
}
