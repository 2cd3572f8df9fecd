import { createContext, use, useEffect, useState, type ReactNode } from 'react'
import { Pressable, View, type LayoutChangeEvent } from 'react-native'
import Animated, { FadeOutUp, useAnimatedStyle, useSharedValue, withTiming } from 'react-native-reanimated'
import { Icon } from '#app/ui/icons/icon.tsx'
import { TextClassContext } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'

const UNFOLD = { duration: 200 }
const LEAVE = FadeOutUp.duration(200)

const Open = createContext<{ value?: string; toggle: (value: string) => void }>({ toggle: () => {} })
const Item = createContext({ value: '', open: false })
type PartProps = { className?: string; children?: ReactNode }

/** Sections that can be opened, one at a time. */
export function Accordion({ children }: { children?: ReactNode }) {
  const [value, setValue] = useState<string>()
  const toggle = (asked: string) => setValue((open) => (open === asked ? undefined : asked))
  return (
    <Open value={{ value, toggle }}>
      <View>{children}</View>
    </Open>
  )
}

export function AccordionItem({ value, className, children }: PartProps & { value: string }) {
  const open = use(Open).value === value
  return (
    <Item value={{ value, open }}>
      <View className={cn('border-border overflow-hidden border-b', className)}>
        <Unfolding>{children}</Unfolding>
      </View>
    </Item>
  )
}

/** Animates the height of its content. A layout transition would squeeze the texts in the browser. */
function Unfolding({ children }: { children?: ReactNode }) {
  const height = useSharedValue<number | undefined>(undefined)
  const style = useAnimatedStyle(() => ({ height: height.get() }))
  const follow = ({ nativeEvent }: LayoutChangeEvent) => {
    const next = nativeEvent.layout.height
    height.set(height.get() === undefined ? next : withTiming(next, UNFOLD))
  }
  return (
    <Animated.View className="overflow-hidden" style={style}>
      <View onLayout={follow}>{children}</View>
    </Animated.View>
  )
}

export function AccordionTrigger({ className, children }: PartProps) {
  const { toggle } = use(Open)
  const { value, open } = use(Item)
  const progress = useSharedValue(open ? 1 : 0)
  useEffect(() => {
    progress.set(withTiming(open ? 1 : 0, { duration: open ? 250 : 200 }))
  }, [open, progress])
  const chevron = useAnimatedStyle(() => ({ transform: [{ rotate: `${progress.get() * 180}deg` }] }))
  return (
    <TextClassContext value="text-left web:rtl:text-right text-sm font-medium">
      <Pressable
        role="button"
        aria-expanded={open}
        onPress={() => toggle(value)}
        className={cn(
          'min-h-11 flex-row items-center justify-between gap-3 rounded-md py-2 -outline-offset-2 active:opacity-70',
          className,
        )}
      >
        <View className="shrink">{children}</View>
        <Animated.View style={chevron}>
          <Icon name="chevron.down" size={16} className="text-muted-foreground" />
        </Animated.View>
      </Pressable>
    </TextClassContext>
  )
}

export function AccordionContent({ className, children }: PartProps) {
  const { open } = use(Item)
  if (!open) return null
  return (
    <TextClassContext value="text-sm">
      <Animated.View exiting={LEAVE} className={cn('overflow-hidden pb-4', className)}>
        {children}
      </Animated.View>
    </TextClassContext>
  )
}
