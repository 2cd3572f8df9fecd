import { View } from 'react-native'
import { Button, type ButtonSize, type ButtonVariant } from '#app/ui/controls/button.tsx'
import { FormPrimaryButton, AndroidDialogActions } from '#app/ui/controls/form-actions.tsx'
import { Icon } from '#app/ui/icons/icon.tsx'
import { AndroidHeaderIconButton } from '#app/ui/layout/header-icon-button.tsx'
import { InScreenBackButton } from '#app/ui/layout/in-screen-back.tsx'
import { ToolbarSwipeDeleteAction } from '#app/ui/lists/swipe-delete.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { LONG_WORD, Specimen, SpecimenPage } from './specimen.tsx'

const variants: ButtonVariant[] = ['default', 'destructive', 'outline', 'secondary', 'ghost', 'link']
const sizes: ButtonSize[] = ['default', 'sm', 'lg', 'flex']
const iconColours: Partial<Record<ButtonVariant, string>> = {
  default: 'text-primary-foreground',
  destructive: 'text-destructive-foreground',
}
const nothing = () => {}

export const Buttons = () => (
  <SpecimenPage>
    {variants.map((variant) => (
      <Specimen key={variant} name={variant}>
        {sizes.map((size) => (
          <Button key={size} variant={variant} size={size}>
            <Text>{size}</Text>
          </Button>
        ))}
        <Button variant={variant} size="icon" accessibilityLabel="Add">
          <Icon name="plus" size={20} className={iconColours[variant]} />
        </Button>
        <Button variant={variant} disabled>
          <Text>disabled</Text>
        </Button>
      </Specimen>
    ))}
    <Specimen name="long words">
      <Button size="flex" className="w-full">
        <Text className="text-center">{`Download ${LONG_WORD} and everything that belongs to it`}</Text>
      </Button>
    </Specimen>
    <Specimen name="form action" wide>
      <FormPrimaryButton title="Align" onPress={nothing} />
      <FormPrimaryButton title="Align" disabled onPress={nothing} />
    </Specimen>
    <Specimen name="dialog actions">
      <AndroidDialogActions confirmLabel="Save" onConfirm={nothing} onCancel={nothing} />
      <AndroidDialogActions confirmLabel="Save" confirmDisabled onConfirm={nothing} onCancel={nothing} />
    </Specimen>
    <Specimen name="header and row actions">
      <InScreenBackButton onPress={nothing} />
      <AndroidHeaderIconButton icon="xmark" accessibilityLabel="Clear search" onPress={nothing} />
      <View className="h-14">
        <ToolbarSwipeDeleteAction onPress={nothing} />
      </View>
    </Specimen>
  </SpecimenPage>
)
