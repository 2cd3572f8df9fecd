import { Pressable, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { TAB_META, type TabName } from '#app/core/preferences/tab-model.ts'
import { IS_ANDROID } from '#app/platform/system.ts'
import { arrowKeys } from '#app/ui/controls/arrow-keys.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'

/** The tab bar. No tab is selected while one that isn't in the bar is open. */
export function TabBar({
  tabs,
  selected,
  onPress,
}: {
  tabs: readonly TabName[]
  selected?: TabName
  onPress: (tab: TabName) => void
}) {
  const { bottom, left, right } = useSafeAreaInsets()
  const at = tabs.findIndex((tab) => tab === selected)
  return (
    <View
      className={IS_ANDROID ? 'bg-m3-surface-container' : 'border-border bg-background border-t'}
      style={{ paddingBottom: bottom, paddingLeft: left, paddingRight: right }}
    >
      <View
        role="tablist"
        accessibilityLabel="Main"
        className="w-full max-w-180 flex-row self-center px-1"
        {...arrowKeys(at, tabs.length, (index) => onPress(tabs[index]!))}
      >
        {tabs.map((tab, index) => (
          <Tab
            key={tab}
            tab={tab}
            selected={index === at}
            reachedByTab={index === Math.max(at, 0)}
            onPress={() => onPress(tab)}
          />
        ))}
      </View>
    </View>
  )
}

function Tab({
  tab,
  selected,
  reachedByTab,
  onPress,
}: {
  tab: TabName
  selected: boolean
  reachedByTab: boolean
  onPress: () => void
}) {
  const { label, icon, selectedIcon } = TAB_META[tab]
  const color = selected ? 'text-primary' : 'text-muted-foreground'
  return (
    <Pressable
      role="tab"
      aria-selected={selected}
      accessibilityLabel={label}
      tabIndex={reachedByTab ? 0 : -1}
      android_ripple={{ color: 'rgba(128, 128, 128, 0.2)', borderless: true }}
      onPress={onPress}
      className={cn(
        'min-w-0 flex-1 items-center justify-center rounded-xl -outline-offset-2 active:opacity-60',
        IS_ANDROID ? 'h-16 gap-1' : 'h-14 gap-0.5 md:flex-row md:gap-2',
      )}
    >
      <View
        className={cn(
          IS_ANDROID && 'h-8 w-14 items-center justify-center rounded-full',
          IS_ANDROID && selected && 'bg-m3-secondary-container',
        )}
      >
        <Icon name={selected ? selectedIcon : icon} size={24} className={color} />
      </View>
      <Text
        numberOfLines={1}
        maxFontSizeMultiplier={1.3}
        className={cn('text-2xs font-medium', !IS_ANDROID && 'md:text-sm', color)}
      >
        {label}
      </Text>
    </Pressable>
  )
}
