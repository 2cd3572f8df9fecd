import { useState, type ComponentProps } from 'react'
import { Pressable, TextInput, View } from 'react-native'
import { IS_ANDROID } from '#app/platform/system.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { useColorTheme } from '#app/ui/theme/color-theme.ts'
import { cn } from '#app/ui/theme/variants.ts'

type InputProps = ComponentProps<typeof TextInput>

/** For several lines of text, in a field that the mouse can enlarge. */
const paragraph = 'leading-[1.4] web:resize-y'

export const Input = IS_ANDROID ? MaterialInput : StandardInput

function StandardInput({ className, style, ...props }: InputProps) {
  return (
    <TextInput
      {...props}
      placeholderTextColorClassName="accent-muted-foreground"
      className={cn(
        'border-input bg-background text-foreground min-h-11 w-full rounded-xl border px-3 py-2 font-sans text-base leading-[1.18] shadow-xs',
        props.multiline && paragraph,
        props.editable === false && 'opacity-50',
        className,
      )}
      style={[{ borderCurve: 'continuous' }, style]}
    />
  )
}

function MaterialInput({ className, onFocus, onBlur, ...props }: InputProps) {
  const [focused, setFocused] = useState(false)
  const { primary } = useColorTheme()
  return (
    <TextInput
      placeholderTextColorClassName="accent-m3-on-surface-variant"
      cursorColor={primary}
      selectionHandleColor={primary}
      selectionColor={selectionHighlight(primary)}
      {...props}
      onFocus={(event) => {
        setFocused(true)
        onFocus?.(event)
      }}
      onBlur={(event) => {
        setFocused(false)
        onBlur?.(event)
      }}
      className={cn(
        'bg-background text-foreground min-h-14 w-full rounded-md font-sans text-base',
        // The thicker border replaces a point of the padding, so that the text doesn't move
        focused ? 'border-primary border-2 px-[15px]' : 'border-m3-outline border px-4',
        props.multiline && cn(paragraph, 'py-4'),
        props.editable === false && 'opacity-50',
        className,
      )}
    />
  )
}

/** Returns the primary colour with 40 % opacity, if it has six digits. */
const selectionHighlight = (primary: string) => (/^#[0-9a-f]{6}$/i.test(primary) ? `${primary}66` : primary)

/** A password field with a button that shows the text. */
export function PasswordInput({ className, ...props }: InputProps) {
  const [revealed, setRevealed] = useState(false)
  return (
    <View className="w-full justify-center">
      <Input
        textContentType="password"
        autoComplete="current-password"
        autoCapitalize="none"
        autoCorrect={false}
        spellCheck={false}
        {...props}
        secureTextEntry={!revealed}
        className={cn('pr-11', className)}
      />
      <Pressable
        role="button"
        accessibilityLabel={revealed ? 'Hide password' : 'Show password'}
        testID={props.testID && `${props.testID}-reveal`}
        disabled={props.editable === false}
        hitSlop={8}
        onPress={() => setRevealed(!revealed)}
        className={cn(
          'absolute inset-y-0 right-0 w-11 items-center justify-center active:opacity-60',
          props.editable === false && 'opacity-50',
        )}
      >
        <Icon name={revealed ? 'eye.slash' : 'eye'} size={18} className="text-muted-foreground" />
      </Pressable>
    </View>
  )
}
