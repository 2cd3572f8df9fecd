import { clamp, round } from 'es-toolkit/math'
import { type ReactNode, useRef } from 'react'
import { Pressable, ScrollView, type ScrollViewInstance, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import type { ColorTheme } from '#app/core/preferences/default-preferences.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { useColorTheme } from '#app/ui/theme/color-theme.ts'
import { useGlassCardBorderStyle, useGlassSurfaceStyle } from '#app/ui/theme/glass.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { TEXT_SCALE } from './page-layout.ts'
import { pageThemeField, pageThemeTileName } from './page-themes.ts'
import { usePageThemeControls, useTypographyControls } from './reading-preferences.ts'

const SWATCH_GAP = 10
const SNAP_INTERVAL = 44 + SWATCH_GAP
/** Must equal the scroller's `w-44`. */
const SCROLLER_WIDTH = 176
const MOST_WITHOUT_SCROLLER = 3

/** The two most frequent changes, one tap each: the page's colour and the size of its text. */
export function VoduroQuickStrip({ bookUuid }: { bookUuid: string }) {
  const { dark } = useColorTheme()
  const { page, themesFor, setPageTheme, appThemeName } = usePageThemeControls(bookUuid)
  const {
    preferences: { typography },
    setTypography,
  } = useTypographyControls(bookUuid)
  const themes = themesFor(dark)
  const tile = pageThemeTileName(page[pageThemeField(dark)] ?? appThemeName(dark))
  const resize = (by: number) => {
    const scale = round(clamp(typography.scale + by, TEXT_SCALE.min, TEXT_SCALE.max), 2)
    if (scale !== typography.scale) void setTypography({ ...typography, scale })
  }
  return (
    <VoduroQuickStripRow
      selectedIndex={themes.findIndex(({ name }) => name === tile)}
      swatches={themes.map((theme) => (
        <ThemeSwatch
          key={theme.name}
          theme={theme}
          selected={theme.name === tile}
          onPress={() => void setPageTheme(dark, theme.name)}
        />
      ))}
      trailing={
        <>
          <TextSizeButton
            direction="smaller"
            disabled={typography.scale <= TEXT_SCALE.min}
            onPress={() => resize(-0.1)}
          />
          <TextSizeButton
            direction="larger"
            disabled={typography.scale >= TEXT_SCALE.max}
            onPress={() => resize(0.1)}
          />
        </>
      }
    />
  )
}

function VoduroQuickStripRow({
  swatches,
  selectedIndex,
  trailing,
}: {
  swatches: ReactNode[]
  selectedIndex: number
  trailing: ReactNode
}) {
  const insets = useSafeAreaInsets()
  const scroller = useRef<ScrollViewInstance>(null)
  const scrolledTo = useRef(-1)
  const revealSelected = () => {
    if (selectedIndex < 0 || selectedIndex === scrolledTo.current) return
    scrolledTo.current = selectedIndex
    const end = swatches.length * SNAP_INTERVAL - SWATCH_GAP - SCROLLER_WIDTH
    scroller.current?.scrollTo({ x: clamp((selectedIndex - 1) * SNAP_INTERVAL, 0, end), animated: false })
  }
  return (
    <View
      className="flex-row items-center pt-1"
      style={{ gap: SWATCH_GAP, paddingLeft: insets.left + 24, paddingRight: insets.right + 24 }}
    >
      {swatches.length <= MOST_WITHOUT_SCROLLER ? (
        swatches
      ) : (
        <ScrollView
          ref={scroller}
          horizontal
          showsHorizontalScrollIndicator={false}
          snapToInterval={SNAP_INTERVAL}
          decelerationRate="fast"
          onContentSizeChange={revealSelected}
          // A mouse can't swipe, so there the swatches take all the room that the row has
          className="w-44 grow-0 pointer-fine:w-auto pointer-fine:shrink"
          contentContainerStyle={{ gap: SWATCH_GAP }}
        >
          {swatches}
        </ScrollView>
      )}
      <View className="flex-1" />
      {trailing}
    </View>
  )
}

const ThemeSwatch = ({
  theme,
  selected,
  onPress,
}: {
  theme: ColorTheme
  selected: boolean
  onPress: () => void
}) => (
  <Pressable
    role="button"
    accessibilityLabel={`${theme.name} page color`}
    aria-pressed={selected}
    onPress={onPress}
    className={cn(
      'size-11 items-center justify-center rounded-xl forced-color-adjust-none',
      selected ? 'border-primary border-2' : 'border-border border',
    )}
    style={{ backgroundColor: theme.background }}
  >
    <Text style={{ color: theme.foreground }}>Aa</Text>
  </Pressable>
)

function TextSizeButton({
  direction,
  disabled,
  onPress,
}: {
  direction: 'smaller' | 'larger'
  disabled: boolean
  onPress: () => void
}) {
  const { backgroundColor } = useGlassSurfaceStyle('inset').surfaceStyle
  const border = useGlassCardBorderStyle('inset')
  const smaller = direction === 'smaller'
  return (
    <Button
      variant="ghost"
      size="icon"
      accessibilityLabel={smaller ? 'Smaller text' : 'Larger text'}
      disabled={disabled}
      onPress={onPress}
      style={{ backgroundColor, ...border }}
    >
      <Text className={smaller ? 'text-[13px]' : 'text-2xl leading-7'}>A</Text>
    </Button>
  )
}
