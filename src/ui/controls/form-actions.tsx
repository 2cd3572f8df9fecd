import { View } from 'react-native'
import { IS_ANDROID } from '#app/platform/system.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { Text } from '#app/ui/text/text.tsx'

/** The main button at the end of a form. */
export const FormPrimaryButton = ({
  title,
  onPress,
  disabled = false,
}: {
  title: string
  onPress: () => void
  disabled?: boolean
}) => (
  <View className="px-4 pt-2 pb-8">
    <Button
      size="lg"
      className="rounded-full"
      disabled={disabled}
      accessibilityLabel={title}
      onPress={onPress}
    >
      <Text className="text-primary-foreground font-semibold">{title}</Text>
    </Button>
  </View>
)

type DialogActionsProps = {
  confirmLabel: string
  onConfirm: () => void
  onCancel: () => void
  confirmDisabled?: boolean
}

/** The two text buttons at the end of an Android dialog or sheet. */
export const AndroidDialogActions = ({
  confirmLabel,
  onConfirm,
  onCancel,
  confirmDisabled = false,
}: DialogActionsProps) => (
  <View className="flex-row justify-end gap-2">
    <Button variant="ghost" onPress={onCancel}>
      <Text>Cancel</Text>
    </Button>
    <Button variant="ghost" disabled={confirmDisabled} onPress={onConfirm}>
      <Text>{confirmLabel}</Text>
    </Button>
  </View>
)

/** The buttons at the end of a sheet with a form. */
export const DialogActions = ({
  cancelLook = 'outline',
  apart = false,
  ...actions
}: DialogActionsProps & {
  cancelLook?: 'outline' | 'secondary'
  /** Puts Cancel at the start and the other button at the end. */
  apart?: boolean
}) => {
  if (IS_ANDROID) return <AndroidDialogActions {...actions} />
  const className = apart ? undefined : 'flex-1'
  const confirm = (
    <Button className={className} disabled={actions.confirmDisabled} onPress={actions.onConfirm}>
      <Text>{actions.confirmLabel}</Text>
    </Button>
  )
  const cancel = (
    <Button className={className} variant={cancelLook} onPress={actions.onCancel}>
      <Text>Cancel</Text>
    </Button>
  )
  return apart ? (
    <View className="mt-2 flex-row justify-between">
      {cancel}
      {confirm}
    </View>
  ) : (
    <View className="flex-row gap-3">
      {confirm}
      {cancel}
    </View>
  )
}
