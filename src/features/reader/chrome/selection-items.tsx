import type { ReactNode } from 'react'
import { Pressable } from 'react-native'
import Svg, { Path } from 'react-native-svg'
import { logger } from '#app/core/logging/logger.ts'
import { useDeleteHighlightMutation } from '#app/features/reader/contents/endpoints.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { copyText } from '#app/platform/clipboard.ts'
import { useGetGlobalPreferencesQuery } from '#app/store/preference-endpoints.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { useColorTheme } from '#app/ui/theme/color-theme.ts'
import { SELECTION_MENU_ITEM_SIZE } from './selection-placement.ts'

const useMenuHintsSetting = (): boolean => useGetGlobalPreferencesQuery().data?.menuHints.enabled !== false

type ItemProps = {
  label: string
  caption?: string
  icon: ReactNode
  onPress: () => void
  tapLabel?: string
  testID?: string
}

export function SelectionItem({ label, caption, icon, onPress, tapLabel, testID }: ItemProps) {
  const showHints = useMenuHintsSetting()
  return (
    <Pressable
      role="button"
      accessibilityLabel={label}
      sentry-label={tapLabel}
      testID={testID}
      onPress={onPress}
      className="hover:bg-foreground/5 items-center justify-center gap-0.5 rounded-lg -outline-offset-2 active:opacity-60"
      style={{ width: SELECTION_MENU_ITEM_SIZE, height: SELECTION_MENU_ITEM_SIZE }}
    >
      {icon}
      {showHints && !!caption && <Text className="text-center text-[9px] leading-3">{caption}</Text>}
    </Pressable>
  )
}

/** The symbol font has no glyph for copying. */
const CopyIcon = () => (
  <Svg
    width={24}
    height={24}
    viewBox="0 0 24 24"
    aria-hidden
    fill="none"
    stroke={useColorTheme().foreground}
    strokeWidth={1.8}
    strokeLinecap="round"
    strokeLinejoin="round"
  >
    <Path d="M10 3.5h8.5a1 1 0 0 1 1 1V16a1 1 0 0 1-1 1H10a1 1 0 0 1-1-1V4.5a1 1 0 0 1 1-1zM5 7.5v12a1 1 0 0 0 1 1h9.5" />
  </Svg>
)

/** What the reader does with selected text. Without audio, there is nothing to play or generate. */
export type SelectionActions = {
  onSearchText: (text: string) => void
  onDictionary: (word: string) => void
  onPlayFromHere?: (locator: Locator) => void
  onGenerateFromHere?: (locator: Locator) => void
}

/** Returns the menu's items besides the colors. `highlightUuid` is that of the highlight that was tapped, if one was. */
export function useSelectionItems({
  locator,
  highlightUuid,
  onClose,
  onSearchText,
  onDictionary,
  onPlayFromHere,
  onGenerateFromHere,
}: SelectionActions & {
  locator: Locator
  highlightUuid?: string
  onClose: () => void
}): ItemProps[] {
  const [remove] = useDeleteHighlightMutation()
  const text = locator.text?.highlight ?? ''
  const word = text.trim()
  const closeAnd = (action: () => unknown) => () => {
    onClose()
    action()
  }
  const copy = () =>
    copyText(text).catch((error: unknown) => logger.warn('[SelectionMenu] copy failed', error))
  const offered: (ItemProps | false | '' | undefined)[] = [
    {
      label: 'Copy text',
      caption: 'Copy',
      tapLabel: 'reading.copy',
      icon: <CopyIcon />,
      onPress: closeAnd(copy),
    },
    onPlayFromHere && {
      label: 'Play from here',
      caption: 'Play',
      tapLabel: 'reading.play_from_here',
      testID: 'selection-play',
      icon: <Icon name="play.fill" size={24} />,
      onPress: closeAnd(() => onPlayFromHere(locator)),
    },
    // With "Delete" too the menu would be wider than a phone
    !highlightUuid &&
      onGenerateFromHere && {
        label: 'Generate audio from this chapter',
        caption: 'Narrate',
        icon: <Icon name="waveform" size={24} />,
        onPress: closeAnd(() => onGenerateFromHere(locator)),
      },
    /^\S+$/.test(word) && {
      label: 'Dictionary',
      caption: 'Define',
      tapLabel: 'reading.define',
      icon: <Icon name="character.book.closed.fill" filled={false} size={24} />,
      onPress: closeAnd(() => onDictionary(word)),
    },
    highlightUuid && {
      label: 'Delete highlight',
      caption: 'Delete',
      tapLabel: 'selection.delete_highlight',
      icon: <Icon name="trash" size={24} />,
      onPress: closeAnd(() => remove({ uuid: highlightUuid })),
    },
    {
      label: 'Search book text',
      caption: 'Search',
      tapLabel: 'reading.search_text',
      icon: <Icon name="magnifyingglass" size={24} />,
      onPress: closeAnd(() => onSearchText(text.replace(/\s+/g, ' '))),
    },
  ]
  return offered.filter((item) => !!item)
}
