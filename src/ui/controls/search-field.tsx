import type { ReactNode } from 'react'
import { TextInput, View, type TextInputProps } from 'react-native'
import { Icon } from '#app/ui/icon.tsx'
import { AndroidHeaderIconButton } from '#app/ui/layout/header-icon-button.tsx'
import { cn } from '#app/ui/variants.ts'

/** The search field within a screen, for platforms without one in the header. */
export const AndroidSearchField = ({
  value,
  onChangeText,
  placeholder,
  className,
  onSubmitEditing,
  children,
}: {
  value: string
  onChangeText: (text: string) => void
  placeholder: string
  className?: string
  onSubmitEditing?: TextInputProps['onSubmitEditing']
  /** Shown at the end while the field is empty. */
  children?: ReactNode
}) => (
  <View
    className={cn(
      'bg-m3-surface-container-high has-[input:focus]:outline-link mx-4 h-14 flex-row items-center rounded-full ps-4 pe-1 has-[input:focus]:outline-2',
      className,
    )}
  >
    <Icon name="magnifyingglass" size={24} className="text-m3-on-surface-variant" />
    <TextInput
      value={value}
      onChangeText={onChangeText}
      placeholder={placeholder}
      placeholderTextColorClassName="accent-m3-on-surface-variant"
      accessibilityLabel={placeholder}
      returnKeyType="search"
      autoCorrect={false}
      autoCapitalize="none"
      {...(onSubmitEditing && { onSubmitEditing })}
      className="text-foreground h-full min-w-0 flex-1 px-3 font-sans text-base outline-none"
    />
    {value === '' ? (
      children
    ) : (
      <AndroidHeaderIconButton
        icon="xmark"
        accessibilityLabel="Clear search"
        onPress={() => onChangeText('')}
      />
    )}
  </View>
)
