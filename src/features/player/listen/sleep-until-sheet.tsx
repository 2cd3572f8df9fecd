import { type Ref, useImperativeHandle, useRef, useState } from 'react'
import { View } from 'react-native'
import { formatClockTime } from '#app/lib/time/days.ts'
import { TimePicker } from '#app/platform/display/time-picker.tsx'
import { DialogActions } from '#app/ui/controls/form-actions.tsx'
import {
  TrueSheet,
  type SheetHandle,
  type TrueSheetHandle,
  useSheetSurfaceProps,
} from '#app/ui/sheets/true-sheet.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { nextHalfHour, resolveSleepUntil } from './sleep-times.ts'

export function SleepUntilSheet({
  ref,
  onConfirm,
}: {
  ref: Ref<SheetHandle>
  onConfirm: (expiresAt: number) => void
}) {
  const sheet = useRef<TrueSheetHandle>(null)
  const [chosen, setChosen] = useState(() => new Date())
  const dismiss = async () => sheet.current?.dismiss()
  useImperativeHandle(ref, () => ({
    present() {
      setChosen(new Date(nextHalfHour(Date.now())))
      sheet.current?.present()
    },
    dismiss,
  }))
  const cancel = () => void dismiss()
  function confirm() {
    onConfirm(resolveSleepUntil(chosen))
    cancel()
  }
  return (
    <TrueSheet {...useSheetSurfaceProps()} ref={sheet} label="Play until" grabber detents={['auto']}>
      <View className="gap-5 px-6 pt-2 pb-8">
        <View className="gap-1">
          <Text role="heading" className="text-xl font-semibold">
            Play until
          </Text>
          <Text className="text-muted-foreground text-sm">
            Playback stops at this time, whether or not you pause along the way.
          </Text>
        </View>
        <TimePicker
          label={`Stop at ${formatClockTime(chosen.getTime())}`}
          value={chosen}
          onChange={setChosen}
        />
        <DialogActions confirmLabel="Set" onConfirm={confirm} onCancel={cancel} />
      </View>
    </TrueSheet>
  )
}
