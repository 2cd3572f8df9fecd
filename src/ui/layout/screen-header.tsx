import { useEffect, useRef, useState, type ReactNode } from 'react'
import { Pressable, TextInput, useWindowDimensions, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { IS_ANDROID } from '#app/platform/system.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { BACK_ICON } from '#app/ui/icons/platform-icons.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { ContentColumn } from './layout.tsx'

/** In lower windows, such as that of an enlarged page, the search field makes room for the content once it scrolls. */
const LOW_WINDOW = 400

export type HeaderAction = {
  label: string
  /** Without an icon, the button shows the label. */
  icon?: string
  accessibilityLabel?: string
  accessibilityHint?: string
  disabled?: boolean
  onPress: () => void
}
export type HeaderSearch = {
  placeholder: string
  onChangeText: (text: string) => void
}

const HeaderButton = ({ label, icon, accessibilityLabel = label, ...rest }: HeaderAction) => (
  <Pressable
    role="button"
    accessibilityLabel={accessibilityLabel}
    {...rest}
    className={cn(
      'min-h-11 min-w-11 items-center justify-center rounded-full active:opacity-60',
      rest.disabled && 'opacity-40',
    )}
  >
    {icon ? (
      <Icon name={icon} size={IS_ANDROID ? 24 : 22} />
    ) : (
      <Text className="text-primary px-2">{label}</Text>
    )}
  </Pressable>
)

/** The header of a screen on platforms that have none of their own, such as the browser. */
export function ScreenHeader({
  title,
  titleElement,
  large = false,
  wide = false,
  onBack,
  left,
  leftActions = [],
  right,
  actions = [],
  search,
}: {
  title: string
  /** Replaces the title. Pass an empty title with it. */
  titleElement?: ReactNode
  /** Has a large title, which shrinks once the content scrolls. */
  large?: boolean
  /** The content uses the window's width. Otherwise the large title is above the centred content column. */
  wide?: boolean
  onBack?: () => void
  left?: ReactNode
  leftActions?: HeaderAction[]
  right?: ReactNode
  actions?: HeaderAction[]
  search?: HeaderSearch
}) {
  const insets = useSafeAreaInsets()
  const header = useRef<HTMLElement>(null)
  const showsLarge = large && title !== '' && !IS_ANDROID
  const foldsSearch = useWindowDimensions().height < LOW_WINDOW
  const scrolled = useScrolledBelow(header, showsLarge || foldsSearch)
  return (
    <View
      ref={header as never}
      testID="screen-header"
      className="bg-background z-10"
      style={{ paddingTop: insets.top, paddingLeft: insets.left, paddingRight: insets.right }}
    >
      <View className="min-h-13 flex-row items-center px-1.5">
        {/* Equal sides keep the title in the middle for as long as it fits */}
        <View className={cn('min-w-fit flex-row items-center', !IS_ANDROID && 'flex-1')}>
          {onBack && <HeaderButton icon={BACK_ICON} label="Back" onPress={onBack} />}
          {left}
          {leftActions.map((action) => (
            <HeaderButton key={action.label} {...action} />
          ))}
        </View>
        {!!titleElement && <View className="min-w-0 shrink px-2">{titleElement}</View>}
        {title !== '' && (
          <Text
            role="heading"
            aria-level={1}
            aria-hidden={showsLarge && !scrolled}
            numberOfLines={1}
            className={cn(
              'min-w-0 shrink px-2 transition-opacity duration-200',
              IS_ANDROID ? 'text-xl' : 'text-center font-semibold',
              showsLarge && !scrolled && 'opacity-0',
            )}
          >
            {title}
          </Text>
        )}
        <View className="min-w-fit flex-1 flex-row items-center justify-end">
          {right}
          {actions.map((action) => (
            <HeaderButton key={action.label} {...action} />
          ))}
        </View>
      </View>
      <ContentColumn className={cn(wide && showsLarge && 'mx-0 self-start')}>
        {showsLarge && <LargeTitle title={title} folded={scrolled} />}
        {search && <SearchField {...search} folded={foldsSearch && scrolled} />}
      </ContentColumn>
    </View>
  )
}

function LargeTitle({ title, folded }: { title: string; folded: boolean }) {
  const [height, setHeight] = useState<number>()
  return (
    <View
      aria-hidden={folded}
      className={cn('overflow-hidden transition-all duration-200', folded && 'opacity-0')}
      style={height !== undefined && { height: folded ? 0 : height }}
    >
      <View className="px-4 pt-0.5 pb-2.5" onLayout={(event) => setHeight(event.nativeEvent.layout.height)}>
        <Text role="heading" aria-level={1} variant="h2" numberOfLines={2} maxFontSizeMultiplier={1.3}>
          {title}
        </Text>
      </View>
    </View>
  )
}

function SearchField({ placeholder, onChangeText, folded }: HeaderSearch & { folded: boolean }) {
  const [text, setText] = useState('')
  const change = (next: string) => {
    setText(next)
    onChangeText(next)
  }
  return (
    <View
      className={cn(
        'px-4 pb-2.5',
        folded && 'not-focus-within:h-0 not-focus-within:overflow-hidden not-focus-within:pb-0',
      )}
    >
      <View className="bg-muted has-[input:focus]:outline-link h-11 flex-row items-center rounded-xl ps-3 has-[input:focus]:outline-2">
        <Icon name="magnifyingglass" size={18} className="text-muted-foreground" />
        <TextInput
          role="searchbox"
          accessibilityLabel={placeholder}
          placeholder={placeholder}
          placeholderTextColorClassName="accent-muted-foreground"
          value={text}
          onChangeText={change}
          onKeyPress={({ nativeEvent: { key } }) => key === 'Escape' && change('')}
          returnKeyType="search"
          autoCorrect={false}
          autoCapitalize="none"
          className="text-foreground h-full min-w-0 flex-1 px-2 font-sans text-base outline-none"
        />
        {text !== '' && (
          <Pressable
            role="button"
            accessibilityLabel="Clear search"
            onPress={() => change('')}
            className="size-11 items-center justify-center active:opacity-60"
          >
            <Icon name="xmark.circle.fill" size={18} className="text-muted-foreground" />
          </Pressable>
        )}
      </View>
    </View>
  )
}

/**
 * How much the content must exceed its frame. With less, the shrinking title would end the scrolling that caused it.
 */
const leastOverflow = 120

/** Returns whether the content below a header has been scrolled from its top. */
function useScrolledBelow(header: { current: HTMLElement | null }, watch: boolean) {
  const [scrolled, setScrolled] = useState(false)
  useEffect(() => {
    const screen = watch && header.current?.parentElement?.parentElement
    if (!screen) return
    const look = ({ target }: Event) => {
      if (!(target instanceof HTMLElement) || target.scrollHeight - target.clientHeight < leastOverflow)
        return
      setScrolled((was) => target.scrollTop > (was ? 4 : 24))
    }
    screen.addEventListener('scroll', look, { capture: true, passive: true })
    return () => screen.removeEventListener('scroll', look, { capture: true })
  }, [header, watch])
  return scrolled
}
