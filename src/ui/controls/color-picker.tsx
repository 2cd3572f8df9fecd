import { useRef, useState } from 'react'
import { View } from 'react-native'
import { IS_ANDROID } from '#app/platform/system.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { lazyComponent } from '#app/ui/hooks/lazy-component.tsx'
import { BottomSheet } from '#app/ui/sheets/bottom-sheet.tsx'
import { SheetFrame } from '#app/ui/sheets/sheet-frames.tsx'
import type { SheetHandle } from '#app/ui/sheets/true-sheet.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { AndroidDialogActions } from './form-actions.tsx'

/** The height of the sheet until the panel has loaded. */
const PANEL_HEIGHT = 500
const Panel = lazyComponent(
  async () => (await import('./color-picker-panel.tsx')).default,
  <View style={{ height: PANEL_HEIGHT }} />,
)

/** Returns a hex colour without its alpha value. A named colour is returned unchanged. */
const savedColor = (working: string) => (working.startsWith('#') ? working.slice(0, 7) : working)

/**
 * A button that opens a sheet to choose a colour. Use the stored colour as its key, so that it is reset by a change.
 */
export function ColorPickerDialog({
  label,
  initialValue,
  onSave,
}: {
  /** The text of the row that shows the button. */
  label: string
  initialValue: string
  onSave: (color: string) => void
}) {
  const [working, setWorking] = useState(initialValue)
  const sheet = useRef<SheetHandle>(null)
  const close = () => void sheet.current?.dismiss()
  const save = () => {
    onSave(savedColor(working))
    close()
  }
  return (
    <>
      <Button
        variant="ghost"
        size="icon"
        accessibilityLabel={label}
        className="border-border size-11 rounded-full border"
        style={{ backgroundColor: working }}
        onPress={() => sheet.current?.present()}
      />
      <BottomSheet label={label} ref={sheet} detents={['auto']}>
        <SheetFrame className="gap-4">
          <Panel value={working} onChange={setWorking} />
          {IS_ANDROID ? (
            <AndroidDialogActions confirmLabel="Save" onConfirm={save} onCancel={close} />
          ) : (
            <Button className="self-end" accessibilityLabel="Save color" onPress={save}>
              <Text>Save</Text>
            </Button>
          )}
        </SheetFrame>
      </BottomSheet>
    </>
  )
}
