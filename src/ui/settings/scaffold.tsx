import { useNavigation } from 'expo-router'
import { useEffect, useLayoutEffect, useRef, useState, type ReactNode } from 'react'
import {
  Platform,
  ScrollView,
  View,
  type HostInstance,
  type NativeScrollEvent,
  type NativeSyntheticEvent,
  type ScrollViewProps,
} from 'react-native'
import { IS_ANDROID } from '#app/platform/system.ts'
import { MINI_PLAYER_RESERVED_HEIGHT } from '#app/ui/layout/layout-constants.ts'
import { ContentColumn, useSideInsetPadding } from '#app/ui/layout/layout.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'

/** Beyond this scroll offset, the large title isn't visible and the header shows it. */
const LARGE_TITLE_THRESHOLD = 40

type Props = Omit<ScrollViewProps, 'className' | 'contentContainerClassName'> & {
  children?: ReactNode
  /** The title above the content, which moves into the header once it has scrolled away. */
  androidLargeTitle?: string
  includeBottomSpacer?: boolean
}

/** The scrolling frame of a settings page. */
export function SettingsScreen({
  children,
  androidLargeTitle,
  includeBottomSpacer = true,
  ...scrollView
}: Props) {
  const [scrolledAway, setScrolledAway] = useState(false)
  const sideInsets = useSideInsetPadding()
  const largeTitle = IS_ANDROID ? androidLargeTitle : undefined
  const follow = ({ nativeEvent }: NativeSyntheticEvent<NativeScrollEvent>) =>
    setScrolledAway(nativeEvent.contentOffset.y > LARGE_TITLE_THRESHOLD)
  const scroller = useRef<HostInstance>(null)
  useEffect(() => {
    if (Platform.OS !== 'web') return
    const box = scroller.current as unknown as HTMLElement
    // A page with nothing but text can be scrolled with the keyboard as well
    const isMereText = !box.querySelector('button, input, textarea, a, [tabindex="0"]')
    box.toggleAttribute('tabindex', isMereText)
    if (isMereText) box.tabIndex = 0
  })
  return (
    <View className="bg-background flex-1 items-start">
      <ScrollView
        ref={scroller as never}
        {...scrollView}
        {...(largeTitle && { onScroll: follow, scrollEventThrottle: 16 })}
        contentInsetAdjustmentBehavior="automatic"
        className="w-full"
        contentContainerClassName={cn('px-4', !largeTitle && 'pt-4')}
      >
        {!!largeTitle && (
          <>
            <HeaderTitle title={scrolledAway ? largeTitle : ''} />
            <Text accessibilityRole="header" className="mb-3 text-[2rem] leading-[1.25] font-semibold">
              {largeTitle}
            </Text>
          </>
        )}
        <View style={sideInsets}>
          {/* With the padding around it, as wide as the column of the title above */}
          <ContentColumn className="max-w-[668px]">{children}</ContentColumn>
        </View>
        {includeBottomSpacer && <View style={{ height: MINI_PLAYER_RESERVED_HEIGHT }} />}
      </ScrollView>
    </View>
  )
}

/** A component of its own, so that pages without a large title don't change their header. */
function HeaderTitle({ title }: { title: string }) {
  const navigation = useNavigation()
  useLayoutEffect(() => navigation.setOptions({ title }), [navigation, title])
  return null
}
