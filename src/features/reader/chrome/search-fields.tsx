import type { ComponentProps, ComponentRef, Ref } from 'react'
import { TextInput, View } from 'react-native'
import { IS_ANDROID } from '#app/platform/system.ts'
import { Button } from '#app/ui/button.tsx'
import { Icon } from '#app/ui/icon.tsx'
import { AndroidHeaderIconButton } from '#app/ui/layout/header-icon-button.tsx'
import { cn } from '#app/ui/variants.ts'

type FieldProps = {
  ref?: Ref<ComponentRef<typeof TextInput>>
  value: string
  onChangeText: (text: string) => void
  placeholder: string
  onClear?: () => void
  onFocus?: () => void
  returnKeyType?: ComponentProps<typeof TextInput>['returnKeyType']
  className?: string
}

const QueryInput = ({ onClear: _onClear, returnKeyType = 'search', ...input }: FieldProps) => (
  <TextInput
    {...input}
    accessibilityLabel={input.placeholder}
    returnKeyType={returnKeyType}
    autoCorrect={false}
    autoCapitalize="none"
    placeholderTextColorClassName={IS_ANDROID ? 'accent-m3-on-surface-variant' : 'accent-muted-foreground'}
    className="text-foreground h-full min-w-0 flex-1 px-2 font-sans text-base outline-none"
  />
)

function clearField({ onChangeText, onClear }: FieldProps) {
  onChangeText('')
  onClear?.()
}

export const MaterialSearchField = (props: FieldProps) => (
  <View
    className={cn(
      'bg-m3-surface-container-high h-14 flex-row items-center rounded-full ps-4 pe-1',
      props.className,
    )}
  >
    <Icon name="magnifyingglass" size={24} className="text-m3-on-surface-variant" />
    <QueryInput {...props} />
    {!!props.value && (
      <AndroidHeaderIconButton
        icon="xmark"
        accessibilityLabel="Clear search"
        onPress={() => clearField(props)}
      />
    )}
  </View>
)

export const StandardSearchField = ({
  clearLabel = 'Clear search text',
  ...props
}: FieldProps & { clearLabel?: string }) => (
  <View className="bg-secondary h-11 min-w-0 flex-1 flex-row items-center rounded-xl ps-3">
    <Icon name="magnifyingglass" size={16} className="text-muted-foreground" />
    <QueryInput {...props} />
    {!!props.value && (
      <Button
        variant="ghost"
        size="icon"
        hitSlop={8}
        accessibilityLabel={clearLabel}
        onPress={() => clearField(props)}
      >
        <Icon name="xmark" className="text-muted-foreground" />
      </Button>
    )}
  </View>
)
