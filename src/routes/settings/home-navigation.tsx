import { resolveVisibleTabs } from '#app/core/preferences/tab-model.ts'
import { LinkRow, RadioRow, SwitchRow } from '#app/features/settings/rows.tsx'
import { useAdvancedSettings } from '#app/features/settings/tiers.ts'
import { useSettings } from '#app/features/settings/use-settings.ts'
import {
  HOME_LAYOUT_LABELS,
  HOME_LAYOUTS,
  type HomeLayout,
  homeLayoutOf,
} from '#app/features/shelves/layouts.ts'
import { IN_BROWSER } from '#app/platform/system.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { ChoiceMenu } from '#app/ui/menus/choice-menu.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'

const LAYOUT_DESCRIPTIONS: Record<HomeLayout, string> = {
  'poster-wall': 'Your shelves as rows of covers.',
  spines: 'Your shelves as spines, side by side.',
  'center-stage': 'One book at a time. Swipe through the stack; the pills change shelves.',
}
const LAYOUT_CHOICES = HOME_LAYOUTS.map((value) => ({
  value,
  label: HOME_LAYOUT_LABELS[value],
  subtitle: LAYOUT_DESCRIPTIONS[value],
}))
const START_TABS = [
  { value: 'home', title: 'Start app on: Home' },
  { value: 'library', title: 'Start app on: Library' },
] as const

export const HomeNavigationSettings = () => (
  <SettingsScreen>
    <HomeAndNavigationSections />
  </SettingsScreen>
)

export function HomeAndNavigationSections() {
  const { preferences, update } = useSettings()
  const { shows } = useAdvancedSettings()
  const { home, tabs, startupDestination, haptics } = preferences
  const layout = homeLayoutOf(home.layout)
  const startTabs = START_TABS.filter(({ value }) => resolveVisibleTabs(tabs).includes(value))
  const saveHome = (change: Partial<typeof home>) => update({ name: 'home', value: { ...home, ...change } })
  return (
    <>
      <ListSection header="Home">
        <SwitchRow
          title="Show home welcome card"
          icon="rectangle.topthird.inset.filled"
          value={home.showWelcomeCard}
          onValueChange={(showWelcomeCard) => saveHome({ showWelcomeCard })}
        />
        <LinkRow
          title="Shelf order"
          icon="line.3.horizontal.decrease.circle"
          href="settings/home-shelf-order"
        />
      </ListSection>
      {(shows('home.layout') || shows('home.bookDetailCards')) && (
        <ListSection
          header="Shelves"
          footer="Your shelves, their order and Recently Added stay the same in every Home layout."
        >
          {shows('home.layout') && (
            <ChoiceMenu
              options={LAYOUT_CHOICES}
              selected={layout}
              onSelect={(value) => saveHome({ layout: value })}
            >
              <ListRow title="Home layout" icon="rectangle.3.group" subtitle={HOME_LAYOUT_LABELS[layout]} />
            </ChoiceMenu>
          )}
          {shows('home.bookDetailCards') && (
            <LinkRow title="Book detail cards" icon="rectangle.grid.2x2" href="settings/book-cards" />
          )}
        </ListSection>
      )}
      {shows('home.tabBar') && (
        <ListSection header="Tab bar" footer="Reorder tabs, turn them off, and put Settings in the bar.">
          <LinkRow title="Tab Bar" icon="square.grid.2x2" href="settings/tab-bar" />
        </ListSection>
      )}
      <ListSection header="Startup">
        {startTabs.map(({ value, title }) => (
          <RadioRow
            key={value}
            title={title}
            checked={value === startupDestination || startTabs.length === 1}
            onPress={() => void update({ name: 'startupDestination', value })}
          />
        ))}
      </ListSection>
      {!IN_BROWSER && shows('home.reduceHaptics') && (
        <ListSection header="Haptics" footer="Gentler taps for switches, steppers, and the player controls.">
          <SwitchRow
            title="Reduce haptics"
            icon="iphone.radiowaves.left.and.right"
            value={haptics.reduced}
            onValueChange={(reduced) => update({ name: 'haptics', value: { reduced } })}
          />
        </ListSection>
      )}
    </>
  )
}
