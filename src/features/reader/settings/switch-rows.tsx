import { useAdvancedSettings } from '#app/features/settings/tiers.ts'
import { IN_BROWSER } from '#app/platform/system.ts'
import { SettingsSwitchRow } from '#app/ui/settings/rows.tsx'
import { SettingsDescription, SettingsDivider } from '#app/ui/settings/sections.tsx'
import { outerCoverOffered, pageCurlOffered } from './offers.ts'
import { useGlobalReadingSettings } from './reading-preferences.ts'
import type { RowDensity } from './typography-controls.tsx'
import { volumeKeySettingShown } from './volume-keys.ts'

type Props = { density?: RowDensity }

/** The switch of a global preference that is on or off. */
export function PreferenceSwitchRow({
  name,
  label,
  density,
}: Props & {
  name: 'zenMode' | 'narrationMode' | 'duoVoduroFullWidth' | 'duoChaptersBeside' | 'showOuterCover'
  label: string
}) {
  const { global, update } = useGlobalReadingSettings()
  return (
    <SettingsSwitchRow
      label={label}
      density={density}
      checked={global[name]}
      onCheckedChange={(value) => update({ name, value })}
    />
  )
}

export function PageCurlSwitchRow({ density }: Props) {
  const { voduro, setVoduro, loaded } = useGlobalReadingSettings()
  if (!pageCurlOffered() || !loaded) return null
  return (
    <>
      <SettingsDivider />
      <SettingsSwitchRow
        label="Page curl"
        testID="page-curl-enabled"
        density={density}
        checked={voduro.pageCurlEnabled}
        onCheckedChange={(pageCurlEnabled) => setVoduro({ pageCurlEnabled })}
      />
      <SettingsDescription>
        {"Turn off to swipe between pages. Swipe is also used where page curl isn't supported."}
      </SettingsDescription>
    </>
  )
}

export function VolumeKeysSwitchRow({ density, description }: Props & { description?: string }) {
  const { voduro, setVoduro } = useGlobalReadingSettings()
  const { showAdvanced } = useAdvancedSettings()
  // Browsers don't report the volume buttons
  if (IN_BROWSER || !volumeKeySettingShown(showAdvanced, voduro.volumeKeyPaging)) return null
  return (
    <>
      <SettingsDivider />
      <SettingsSwitchRow
        label="Volume buttons turn pages"
        density={density}
        checked={voduro.volumeKeyPaging}
        onCheckedChange={(volumeKeyPaging) => setVoduro({ volumeKeyPaging })}
      />
      {!!description && <SettingsDescription>{description}</SettingsDescription>}
    </>
  )
}

export function OuterCoverSwitchRow() {
  if (!outerCoverOffered()) return null
  return (
    <>
      <SettingsDivider />
      <PreferenceSwitchRow name="showOuterCover" label="Cover on the outer screen" />
      <SettingsDescription>
        {
          "Shows the book's cover on the outside while the Duo is open. iOS only allows this with the camera on, so it runs at its lowest setting. Nothing is recorded, saved or sent."
        }
      </SettingsDescription>
    </>
  )
}
