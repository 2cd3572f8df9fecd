import { type ReactNode, useState } from 'react'
import { Pressable, TextInput, type TextInputProps, View } from 'react-native'
import { Input } from '#app/ui/controls/text-input.tsx'
import { Icon } from '#app/ui/icons/icon.tsx'
import { Text } from '#app/ui/text/text.tsx'

const KEYBOARDS = {
  text: {},
  name: { autoCapitalize: 'words' },
  number: { keyboardType: 'decimal-pad' },
  code: { keyboardType: 'ascii-capable', autoCapitalize: 'characters', autoCorrect: false },
} satisfies Record<string, TextInputProps>

/** A field manages the typed text itself: `value` is only the initial one. */
export type FieldProps = {
  label: string
  value: string
  onChange: (text: string) => void
  placeholder?: string
  kind?: keyof typeof KEYBOARDS
}

export const LabelledRow = ({ label, children }: { label: string; children: ReactNode }) => (
  <View className="min-h-14 flex-row items-center justify-between gap-4 px-5 py-2">
    <Text className="shrink-0">{label}</Text>
    {children}
  </View>
)

/** Replaces line breaks in a pasted text by spaces. Enter has no effect. */
const withoutLineBreaks = (typed: string, before: string) =>
  typed.replace('\n', '') === before
    ? before
    : typed.replaceAll(/\s+/g, (blanks, at: number) =>
        !blanks.includes('\n') ? blanks : at + blanks.length < typed.length ? ' ' : '',
      )

/** Grows with its text, up to six lines. */
export function Field({ label, value, onChange, placeholder, kind = 'text' }: FieldProps) {
  const [text, setText] = useState(value)
  return (
    <LabelledRow label={label}>
      <TextInput
        {...KEYBOARDS[kind]}
        accessibilityLabel={label}
        multiline
        numberOfLines={1}
        value={text}
        placeholder={placeholder}
        placeholderTextColorClassName="accent-muted-foreground"
        onChangeText={(typed) => {
          const line = withoutLineBreaks(typed, text)
          setText(line)
          onChange(line)
        }}
        className="text-foreground web:field-sizing-content web:resize-none web:overflow-x-hidden max-h-40 min-w-0 flex-1 rounded-md py-2 text-right font-sans text-base"
      />
    </LabelledRow>
  )
}

/** Android's field, with its label above. */
export const FieldRow = ({
  label,
  value,
  onChange,
  placeholder,
  kind,
  multiline = false,
  readOnly = false,
}: FieldProps & { multiline?: boolean; readOnly?: boolean }) => (
  <View className="gap-1 px-5 py-3">
    <Text variant="muted" className="text-xs uppercase">
      {label}
    </Text>
    <Input
      accessibilityLabel={label}
      defaultValue={value}
      onChangeText={onChange}
      placeholder={placeholder}
      editable={!readOnly}
      multiline={multiline}
      keyboardType={kind === 'number' ? 'numeric' : 'default'}
      autoCapitalize={multiline ? 'sentences' : 'words'}
      className={multiline ? 'min-h-24 align-top' : undefined}
    />
  </View>
)

/** Shows the beginning of a long text, and opens its page. */
export const PageRow = ({
  testID,
  preview,
  placeholder,
  onPress,
}: {
  testID: string
  preview: string
  placeholder: string
  onPress: () => void
}) => (
  <Pressable
    role="button"
    testID={testID}
    onPress={onPress}
    className="hover:bg-secondary/25 active:bg-secondary/50 min-h-14 flex-row items-center gap-3 px-5 py-3"
  >
    <Text numberOfLines={3} className={preview ? 'flex-1' : 'text-muted-foreground flex-1'}>
      {preview || placeholder}
    </Text>
    <Icon name="chevron.right" size={16} className="text-muted-foreground" />
  </Pressable>
)
