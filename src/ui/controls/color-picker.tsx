import { useRef, useState } from 'react'
import { View } from 'react-native'
import { IS_ANDROID } from '#app/platform/system.ts'
import { BottomSheet } from '#app/ui/sheets/bottom-sheet.tsx'
import { Button } from '#app/ui/button.tsx'
import { AndroidDialogActions } from './form-actions.tsx'
import { SheetFrame } from '#app/ui/sheets/sheet-frames.tsx'
import { lazyComponent } from '#app/ui/lazy-component.tsx'
import { Text } from '#app/ui/text.tsx'
import type { SheetHandle } from '#app/ui/sheets/true-sheet.tsx'

/** Keeps the sheet at its height until the panel is there. */
const PANEL_HEIGHT = 500
const Panel = lazyComponent(
  async () => (await import('./color-picker-panel.tsx')).default,
  <View style={{ height: PANEL_HEIGHT }} />,
)

/** The six digits without an alpha; a colour that was given by its name keeps it. */
const savedColor = (working: string) => (working.startsWith('#') ? working.slice(0, 7) : working)

/** A swatch that opens a sheet to choose a colour. Key it by the stored colour, so that a change starts it anew. */
export function ColorPickerDialog({
  initialValue,
  onSave,
}: {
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
        accessibilityLabel="Choose color"
        className="border-border size-11 rounded-full border"
        style={{ backgroundColor: working }}
        onPress={() => sheet.current?.present()}
      />
      <BottomSheet label="Choose color" ref={sheet} detents={['auto']}>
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
