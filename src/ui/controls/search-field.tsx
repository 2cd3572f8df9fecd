import type { ComponentRef, ReactNode, Ref } from 'react'
import { TextInput, View, type TextInputProps } from 'react-native'
import { IS_ANDROID } from '#app/platform/system.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { Icon } from '#app/ui/icons/icon.tsx'
import { AndroidHeaderIconButton } from '#app/ui/layout/header-icon-button.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'

type FieldProps = Pick<TextInputProps, 'onFocus' | 'onSubmitEditing'> & {
  ref?: Ref<ComponentRef<typeof TextInput>>
  value: string
  onChangeText: (text: string) => void
  placeholder: string
  /** Called after the clear button has emptied the field. */
  onClear?: () => void
}

const QueryInput = ({
  onClear: _onClear,
  ...input
}: FieldProps & { className: string; placeholderTextColorClassName: string }) => (
  <TextInput
    {...input}
    accessibilityLabel={input.placeholder}
    returnKeyType="search"
    autoCorrect={false}
    autoCapitalize="none"
  />
)

function clear({ onChangeText, onClear }: FieldProps) {
  onChangeText('')
  onClear?.()
}

const MaterialSearchField = ({
  className,
  children,
  ...field
}: FieldProps & { className?: string; children?: ReactNode }) => (
  <View
    className={cn(
      'bg-m3-surface-container-high has-[input:focus]:outline-link h-14 flex-row items-center rounded-full ps-4 pe-1 has-[input:focus]:outline-2',
      className,
    )}
  >
    <Icon name="magnifyingglass" size={24} className="text-m3-on-surface-variant" />
    <QueryInput
      {...field}
      placeholderTextColorClassName="accent-m3-on-surface-variant"
      className="text-foreground h-full min-w-0 flex-1 px-3 font-sans text-base outline-none"
    />
    {field.value === '' ? (
      children
    ) : (
      <AndroidHeaderIconButton icon="xmark" accessibilityLabel="Clear search" onPress={() => clear(field)} />
    )}
  </View>
)

const StandardSearchField = ({ clearLabel, ...field }: FieldProps & { clearLabel: string }) => (
  <View className="bg-secondary has-[input:focus]:outline-link h-11 min-w-0 flex-1 flex-row items-center rounded-xl ps-3 has-[input:focus]:outline-2">
    <Icon name="magnifyingglass" size={16} className="text-muted-foreground" />
    <QueryInput
      {...field}
      placeholderTextColorClassName="accent-muted-foreground"
      className="text-foreground h-full min-w-0 flex-1 px-2 font-sans text-base outline-none"
    />
    {field.value !== '' && (
      <Button
        variant="ghost"
        size="icon"
        hitSlop={8}
        accessibilityLabel={clearLabel}
        onPress={() => clear(field)}
      >
        <Icon name="xmark" className="text-muted-foreground" />
      </Button>
    )}
  </View>
)

/** The search field within a screen, for platforms without one in the header. */
export const AndroidSearchField = ({
  className,
  ...field
}: FieldProps & {
  className?: string
  /** Shown at the end while the field is empty. */
  children?: ReactNode
}) => <MaterialSearchField {...field} className={cn('mx-4', className)} />

/** The search field at the top of a sheet, or of a page whose header has none. */
export const SheetSearchField = ({
  clearLabel = 'Clear search text',
  onCancel,
  ...field
}: FieldProps & {
  clearLabel?: string
  /** Adds a Cancel button. Android needs none, as its back button closes the sheet. */
  onCancel?: () => void
}) =>
  IS_ANDROID ? (
    <MaterialSearchField {...field} className="flex-1" />
  ) : (
    <>
      <StandardSearchField {...field} clearLabel={clearLabel} />
      {onCancel && (
        <Button variant="ghost" size="sm" accessibilityLabel="Close search" onPress={onCancel}>
          <Text className="text-primary text-base">Cancel</Text>
        </Button>
      )}
    </>
  )
