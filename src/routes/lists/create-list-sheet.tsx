import { type Ref, useImperativeHandle, useRef, useState } from 'react'
import { View } from 'react-native'
import { logger } from '#app/core/logging/logger.ts'
import { LIST_SHORT_NAME_MAX_LENGTH } from '#app/database/shelves/list-names.ts'
import { useCreateListMutation } from '#app/features/library/list-endpoints.ts'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { DialogActions } from '#app/ui/controls/form-actions.tsx'
import { Input } from '#app/ui/controls/text-input.tsx'
import { Icon } from '#app/ui/icons/icon.tsx'
import { ContentColumn } from '#app/ui/layout/layout.tsx'
import { BottomSheet } from '#app/ui/sheets/bottom-sheet.tsx'
import { SheetBody, SheetFrame } from '#app/ui/sheets/sheet-frames.tsx'
import type { SheetHandle } from '#app/ui/sheets/true-sheet.tsx'
import { Text } from '#app/ui/text/text.tsx'

type OnCreate = (names: { name: string; shortName: string }) => unknown

/** Creates a list and opens the page that `pathOf` gives for it. */
export function useCreateList(pathOf: (uuid: string, name: string) => string): OnCreate {
  const [createList] = useCreateListMutation()
  const { tabPush } = useTabRouter()
  return async ({ name, shortName }) => {
    const { data: uuid, error } = await createList({ name, settings: { shortName } })
    if (uuid) return tabPush(pathOf(uuid, name))
    logger.error('Failed to create list', error)
    await showAlert("Couldn't create list", 'Please try again.')
  }
}

/** Shortens the name without cutting an emoji in half. */
const shorten = (name: string) =>
  name
    .trim()
    .slice(0, LIST_SHORT_NAME_MAX_LENGTH)
    .replace(/\p{Surrogate}$/u, '')

export function CreateListSheet({ ref, onCreate }: { ref: Ref<SheetHandle>; onCreate: OnCreate }) {
  const sheet = useRef<SheetHandle>(null)
  const [name, setName] = useState('')
  // Null until the user edits it. Until then, it is derived from the name
  const [ownShortName, setOwnShortName] = useState<string | null>(null)
  const dismiss = async () => sheet.current?.dismiss()
  useImperativeHandle(ref, () => ({
    present() {
      setName('')
      setOwnShortName(null)
      sheet.current?.present()
    },
    dismiss,
  }))
  const shortName = ownShortName ?? shorten(name)
  const incomplete = !name.trim() || !shortName.trim()
  const cancel = () => void dismiss()
  function confirm() {
    if (incomplete) return
    onCreate({ name: name.trim(), shortName: shortName.trim() })
    void dismiss()
  }
  const field = { autoCapitalize: 'words', autoCorrect: false, onSubmitEditing: confirm } as const
  return (
    <BottomSheet label="New List" ref={sheet} detents={['auto']}>
      <SheetFrame>
        <SheetBody className="gap-4">
          <Text role="heading" className="text-xl font-semibold">
            New List
          </Text>
          <View className="gap-1.5">
            <Text variant="muted" className="text-sm">
              Name
            </Text>
            <Input
              {...field}
              autoFocus
              accessibilityLabel="Name"
              placeholder="e.g. Summer Reading 2026"
              value={name}
              onChangeText={setName}
            />
          </View>
          <View className="gap-1.5">
            <Text
              variant="muted"
              className="text-sm"
            >{`Short name (shown in menus, max ${LIST_SHORT_NAME_MAX_LENGTH})`}</Text>
            <Input
              {...field}
              accessibilityLabel="Short name"
              placeholder="e.g. Summer '26"
              maxLength={LIST_SHORT_NAME_MAX_LENGTH}
              value={shortName}
              onChangeText={setOwnShortName}
            />
          </View>
          <DialogActions
            confirmLabel="Create"
            confirmDisabled={incomplete}
            onConfirm={confirm}
            onCancel={cancel}
          />
        </SheetBody>
      </SheetFrame>
    </BottomSheet>
  )
}

export function ListsCreateFooter({ onCreate }: { onCreate: OnCreate }) {
  const sheet = useRef<SheetHandle>(null)
  return (
    <ContentColumn className="mt-2">
      <Button variant="secondary" accessibilityLabel="New list" onPress={() => sheet.current?.present()}>
        <Icon name="plus" size={18} />
        <Text>New List</Text>
      </Button>
      <CreateListSheet ref={sheet} onCreate={onCreate} />
    </ContentColumn>
  )
}
