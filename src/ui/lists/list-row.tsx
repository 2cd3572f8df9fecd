import { useId, type ReactNode } from 'react'
import { Pressable, View, type GestureResponderEvent, type ViewProps } from 'react-native'
import { parseHex } from '#app/lib/theme/color-scheme.ts'
import { contrast } from '#app/lib/theme/legible-text.ts'
import { IS_ANDROID } from '#app/platform/system.ts'
import { ariaProps } from '#app/ui/accessibility/accessibility.ts'
import { useHapticsSetting } from '#app/ui/controls/haptics.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { RowChevron } from '#app/ui/icons/platform-icons.tsx'
import { useFontScale } from '#app/ui/text/text-scaling.ts'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'

type ListRowProps = ViewProps & {
  title: string
  subtitle?: string
  icon?: string
  iconColor?: string
  iconSize?: number
  iconClassName?: string
  iconContainerClassName?: string
  titleClassName?: string
  subtitleClassName?: string
  leading?: ReactNode
  trailing?: ReactNode
  chevron?: boolean
  onPress?: (event: GestureResponderEvent) => void
  onLongPress?: () => void
  disabled?: boolean
  destructive?: boolean
  allowMultilineTitle?: boolean
  allowMultilineSubtitle?: boolean
  accessibilityValueText?: string
}

export function listRowShowsChevron(row: {
  chevron?: boolean
  pressable: boolean
  disabled: boolean
  hasTrailing: boolean
  isAndroid: boolean
}) {
  if (row.isAndroid) return false
  return row.chevron ?? (row.pressable && !row.disabled && !row.hasTrailing)
}

/** Returns a symbol colour that is visible on the badge, whose colour doesn't depend on the theme. */
const symbolClass = (badge: string) =>
  parseHex(badge) && contrast(badge, '#ffffff') < 3 ? 'text-black' : 'text-white'

/** A link around a row passes the press handler under both names. */
const withoutClick: object = { onClick: undefined }

export function ListRow({
  title,
  subtitle,
  icon,
  iconColor,
  iconSize = IS_ANDROID ? 22 : 18,
  iconClassName,
  iconContainerClassName,
  titleClassName,
  subtitleClassName,
  className,
  leading,
  trailing,
  chevron,
  onPress,
  onLongPress,
  disabled = false,
  destructive = false,
  allowMultilineTitle = false,
  allowMultilineSubtitle = false,
  accessibilityValueText,
  ...rest
}: ListRowProps) {
  const haptics = useHapticsSetting()
  // The end of "Notifications are turned off" is what matters
  const titleLines = useFontScale() > 1 ? 2 : 1
  const subtitleId = useId()
  const pressable = !!onPress || !!onLongPress
  const hasTrailing = trailing !== undefined && trailing !== null && trailing !== false
  const line = cn(
    'flex-row items-center px-5 py-2',
    IS_ANDROID ? 'min-h-16' : 'min-h-14',
    disabled && 'opacity-50',
    pressable && !disabled && 'hover:bg-secondary/25 active:bg-secondary/50 active:opacity-[0.96]',
    // Around the whole line, like the press, and not only around the button in it
    'has-[>:focus-visible]:outline-primary has-[>:focus-visible]:rounded-xl has-[>:focus-visible]:outline-2 has-[>:focus-visible]:-outline-offset-4',
    className,
  )
  const content = (
    <>
      {leading}
      {icon && (
        <View
          className={cn(
            'shrink-0 items-center justify-center',
            IS_ANDROID ? 'bg-m3-secondary-container size-10 rounded-full' : 'bg-secondary size-7 rounded-lg',
            iconContainerClassName,
          )}
          style={iconColor ? { backgroundColor: iconColor } : undefined}
        >
          <Icon
            name={icon}
            size={iconSize}
            // A filled circle would look like a selected option
            filled={icon !== 'circle'}
            className={cn(
              iconColor ? symbolClass(iconColor) : IS_ANDROID && 'text-m3-on-secondary-container',
              iconClassName,
            )}
          />
        </View>
      )}
      <View className="min-w-0 flex-1 gap-0.5">
        <Text
          numberOfLines={allowMultilineTitle ? undefined : titleLines}
          className={cn(
            // A word that is too long ends in dots, and isn't continued in the second line
            !allowMultilineTitle && '[overflow-wrap:normal]',
            IS_ANDROID && 'font-medium',
            destructive && 'text-destructive',
            titleClassName,
          )}
        >
          {title}
        </Text>
        {!!subtitle && (
          <Text
            id={subtitleId}
            aria-hidden={pressable}
            variant="muted"
            numberOfLines={allowMultilineSubtitle ? undefined : 2}
            className={cn('text-sm', subtitleClassName)}
          >
            {subtitle}
          </Text>
        )}
      </View>
    </>
  )
  const end = (
    <>
      {hasTrailing && <View className="ms-3 max-w-1/2 shrink-0">{trailing}</View>}
      {listRowShowsChevron({
        chevron,
        pressable: !!onPress,
        disabled,
        hasTrailing,
        isAndroid: IS_ANDROID,
      }) && (
        // In a view, because a symbol sets its own direction
        <View className="ms-2 -me-1">
          <RowChevron />
        </View>
      )}
    </>
  )
  const contentClass = 'min-w-0 flex-1 flex-row items-center gap-3 self-stretch outline-none'
  if (!pressable)
    return (
      <View className={line} aria-disabled={disabled || undefined}>
        <View {...rest} className={contentClass}>
          {content}
        </View>
        {end}
      </View>
    )
  return (
    // The whole line can be pressed. The button is only its content, because it can't contain the controls at the end
    <Pressable
      accessible={false}
      tabIndex={-1}
      disabled={disabled}
      onPress={
        onPress &&
        ((event) => {
          void haptics.selectionAsync()
          onPress(event)
        })
      }
      onLongPress={
        onLongPress &&
        (() => {
          void haptics.impactAsync('medium')
          onLongPress()
        })
      }
      android_ripple={{ color: 'rgba(128, 128, 128, 0.2)' }}
      className={line}
    >
      <View
        role="button"
        tabIndex={disabled ? -1 : 0}
        // Browsers don't read the value of a button, so it is part of the label
        accessibilityLabel={accessibilityValueText ? `${title}, ${accessibilityValueText}` : title}
        // The label replaces all other texts of a button
        aria-describedby={subtitle ? subtitleId : undefined}
        {...ariaProps({ accessibilityState: { disabled } })}
        {...rest}
        {...withoutClick}
        className={contentClass}
      >
        {content}
      </View>
      {end}
    </Pressable>
  )
}
