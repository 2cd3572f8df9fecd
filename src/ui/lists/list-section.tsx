import { Children, Fragment, type ReactNode } from 'react'
import { View, type ViewProps } from 'react-native'
import { IS_ANDROID } from '#app/platform/system.ts'
import { Text, type TextProps } from '#app/ui/text/text.tsx'
import { GlassCard, type GlassTone } from '#app/ui/theme/glass.tsx'
import { cn } from '#app/ui/theme/variants.ts'

type ListSectionProps = ViewProps & {
  header?: ReactNode
  /** Shown at the end of the header. */
  headerAccessory?: ReactNode
  footer?: string
  tone?: GlassTone
}

export const SectionHeader = ({ className, ...rest }: TextProps) => (
  <Text
    accessibilityRole="header"
    {...rest}
    className={cn(
      IS_ANDROID
        ? 'text-primary text-[0.875rem] font-semibold'
        : 'text-muted-foreground text-2xs font-medium tracking-[0.12em] uppercase',
      className,
    )}
  />
)

export function ListSection({
  header,
  headerAccessory,
  footer,
  tone = 'base',
  className,
  children,
  ...rest
}: ListSectionProps) {
  const rows = Children.toArray(children)
  const edge = IS_ANDROID ? 'mx-4' : 'mx-5'
  return (
    <View {...rest} className={cn(IS_ANDROID ? 'mb-4' : 'mb-6', className)}>
      {!!header && (
        <View className={cn('mb-2 flex-row items-center justify-between gap-3', edge)}>
          {typeof header === 'string' ? <SectionHeader className="shrink">{header}</SectionHeader> : header}
          {headerAccessory}
        </View>
      )}
      {IS_ANDROID ? (
        <View className="gap-0.5 overflow-hidden rounded-[20px]">
          {rows.map((row, index) => (
            <View key={index} className="bg-m3-surface-container overflow-hidden rounded">
              {row}
            </View>
          ))}
        </View>
      ) : (
        <GlassCard tone={tone} className={rows.length ? undefined : 'min-h-14'}>
          {rows.map((row, index) => (
            <Fragment key={index}>
              {index > 0 && <View role="none" className="bg-foreground/12 ms-5 h-px" />}
              {row}
            </Fragment>
          ))}
        </GlassCard>
      )}
      {!!footer && <Text className={cn('text-muted-foreground mt-2 text-xs', edge)}>{footer}</Text>}
    </View>
  )
}
