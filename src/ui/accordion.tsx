import { createContext, use, useEffect, useState, type ReactNode } from 'react'
import { Pressable, View } from 'react-native'
import Animated, {
  FadeOutUp,
  LayoutAnimationConfig,
  LinearTransition,
  useAnimatedStyle,
  useSharedValue,
  withTiming,
} from 'react-native-reanimated'
import { Icon } from './icon.tsx'
import { TextClassContext } from './text.tsx'
import { cn } from './variants.ts'

const LAYOUT = LinearTransition.duration(200)
const LEAVE = FadeOutUp.duration(200)

const Open = createContext<{ value?: string; toggle: (value: string) => void }>({ toggle: () => {} })
const Item = createContext({ value: '', open: false })
type PartProps = { className?: string; children?: ReactNode }

/** Foldable sections, of which at most one is open. */
export function Accordion({ children }: { type?: 'single'; collapsible?: boolean; children?: ReactNode }) {
  const [value, setValue] = useState<string>()
  const toggle = (asked: string) => setValue((open) => (open === asked ? undefined : asked))
  return (
    <Open value={{ value, toggle }}>
      <LayoutAnimationConfig skipEntering>
        <Animated.View layout={LAYOUT}>{children}</Animated.View>
      </LayoutAnimationConfig>
    </Open>
  )
}

export function AccordionItem({ value, className, children }: PartProps & { value: string }) {
  const open = use(Open).value === value
  return (
    <Item value={{ value, open }}>
      <Animated.View layout={LAYOUT} className={cn('border-border overflow-hidden border-b', className)}>
        {children}
      </Animated.View>
    </Item>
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
    <TextClassContext value="text-left text-sm font-medium">
      <Pressable
        role="button"
        aria-expanded={open}
        onPress={() => toggle(value)}
        className={cn(
          'min-h-11 flex-row items-center justify-between gap-3 py-2 active:opacity-70',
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
