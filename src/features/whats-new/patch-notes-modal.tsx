import { Modal, ScrollView, View } from 'react-native'
import { commit, version } from '#app/platform/build-facts.ts'
import { Button } from '#app/ui/button.tsx'
import { useFocusReturn } from '#app/ui/sheets/focus-return.ts'
import { Text } from '#app/ui/text.tsx'
import { releases, type PatchNote } from './whats-new.ts'

const title = "What's New"

export function PatchNotesModal({
  onDismiss,
  onOpenLink,
}: {
  /** The reason is "link" when the reader follows one, which opens after that. */
  onDismiss: (reason?: 'link') => void
  onOpenLink: (to: string) => void
}) {
  useFocusReturn()
  const close = () => onDismiss()
  const follow = (to: string) => {
    onDismiss('link')
    onOpenLink(to)
  }
  return (
    <Modal visible transparent animationType="none" onRequestClose={close} aria-label={title}>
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
                  <Note key={textOf(note)} note={note} onOpenLink={follow} />
                ))}
              </View>
            ))}
          </ScrollView>
          <Button onPress={close}>
            <Text>Continue</Text>
          </Button>
        </View>
      </View>
    </Modal>
  )
}

const textOf = (note: PatchNote) => (typeof note === 'string' ? note : note.text)

const Note = ({ note, onOpenLink }: { note: PatchNote; onOpenLink: (to: string) => void }) =>
  typeof note === 'string' ? (
    <Text>{`• ${note}`}</Text>
  ) : (
    <Text className="text-link" onPress={() => onOpenLink(note.to)}>{`• ${note.text}`}</Text>
  )
