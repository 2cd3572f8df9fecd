import { useAdvancedSettings } from '#app/features/settings/tiers.ts'
import { NativeSegmentedControl } from '#app/ui/controls/segmented-control.tsx'
import { SettingsCard } from '#app/ui/settings/cards.tsx'
import { SettingsSwitchRow } from '#app/ui/settings/rows.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'
import {
  SettingsControlRow,
  SettingsDescription,
  SettingsDivider,
  SettingsSection,
} from '#app/ui/settings/sections.tsx'
import { DialogChoiceRow } from './choice-row.tsx'
import { pageThemeChoices, pageThemeField } from './page-themes.ts'
import { useGlobalReadingSettings, useTypographyControls } from './reading-preferences.ts'
import {
  OuterCoverSwitchRow,
  PageCurlSwitchRow,
  PreferenceSwitchRow,
  VolumeKeysSwitchRow,
} from './switch-rows.tsx'
import { TypographyControls } from './typography-controls.tsx'

const SEEK_BAR_OPTIONS = [
  { label: 'Off', value: 'off' },
  { label: 'Chapter', value: 'chapter' },
  { label: 'Book', value: 'book' },
] as const
const FOLLOW_APP = 'Follow app'

/** The settings page for how all books are read. */
export function TypographySettings() {
  const { isDefault, resetToDefaults } = useTypographyControls()
  const { voduro, setVoduro } = useGlobalReadingSettings()
  const { shows } = useAdvancedSettings()
  return (
    <SettingsScreen>
      <SettingsSection
        label="Text"
        actionLabel="Reset"
        actionDisabled={isDefault}
        onPressAction={() => void resetToDefaults()}
      >
        <TypographyControls rows="everyday" />
      </SettingsSection>
      {shows('reading.lineHeight') && (
        <SettingsSection label="Text layout">
          <TypographyControls rows="advanced" showManageFonts />
        </SettingsSection>
      )}
      <SettingsSection label="Voduro">
        <SettingsCard>
          <PreferenceSwitchRow name="narrationMode" label="Narration mode" />
          <SettingsDescription>
            Keeps the player under the page while the menus are hidden.
          </SettingsDescription>
          {shows('reading.zenMode') && (
            <>
              <SettingsDivider />
              <PreferenceSwitchRow name="zenMode" label="Zen mode" />
              <SettingsDescription>Hides the page number with the menus.</SettingsDescription>
            </>
          )}
          <SettingsDivider />
          <SettingsSwitchRow
            label="Keep screen awake"
            checked={voduro.keepScreenAwake}
            onCheckedChange={(keepScreenAwake) => setVoduro({ keepScreenAwake })}
          />
          <PageCurlSwitchRow />
          <VolumeKeysSwitchRow description="Or double tap the page with three fingers." />
          <OuterCoverSwitchRow />
        </SettingsCard>
      </SettingsSection>
      {shows('reading.pageColor') && <ReadingAdvancedSections />}
    </SettingsScreen>
  )
}

function ReadingAdvancedSections() {
  const { global, voduro, setVoduro, update } = useGlobalReadingSettings()
  const pageColorRow = (title: string, dark: boolean) => {
    const field = pageThemeField(dark)
    return (
      <DialogChoiceRow<string | null>
        title={title}
        className="px-4"
        dialog={{ title: `${title} color`, message: 'Choose a page color' }}
        valueLabel={voduro[field] ?? FOLLOW_APP}
        options={[
          { label: FOLLOW_APP, value: null },
          ...pageThemeChoices(global.colorThemes, dark).map(({ name }) => ({ label: name, value: name })),
        ]}
        selected={voduro[field] ?? null}
        onSelect={(name) => void setVoduro({ [field]: name })}
      />
    )
  }
  const seekBarRow = (label: string, field: 'ebookSeekBar' | 'readaloudSeekBar') => (
    <SettingsControlRow
      label={label}
      control={
        <NativeSegmentedControl
          value={voduro[field]}
          options={SEEK_BAR_OPTIONS}
          onChange={(scope) => void setVoduro({ [field]: scope })}
          accessibilityLabel={`Seek bar while ${label.toLowerCase()}`}
        />
      }
    />
  )
  return (
    <>
      <SettingsSection label="Page color">
        <SettingsCard>
          {pageColorRow('Light page', false)}
          <SettingsDivider />
          {pageColorRow('Dark page', true)}
          <SettingsDescription>The page’s own color, instead of the app’s.</SettingsDescription>
        </SettingsCard>
      </SettingsSection>
      <SettingsSection label="Seek bar">
        <SettingsCard>
          {seekBarRow('Reading', 'ebookSeekBar')}
          <SettingsDivider />
          {seekBarRow('Listening', 'readaloudSeekBar')}
          <SettingsDescription>A slider in the reader’s bottom bar.</SettingsDescription>
        </SettingsCard>
      </SettingsSection>
      <SettingsSection label="Menus">
        <SettingsCard>
          <SettingsSwitchRow
            label="Show menu hints"
            checked={global.menuHints.enabled}
            onCheckedChange={(enabled) => update({ name: 'menuHints', value: { enabled } })}
          />
          <SettingsDescription>Words under the selection menu’s icons.</SettingsDescription>
        </SettingsCard>
      </SettingsSection>
    </>
  )
}
