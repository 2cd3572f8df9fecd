import { useMemo } from 'react'
import { useGetGlobalPreferencesQuery } from '#app/store/preference-endpoints.ts'

type SettingTier = 'simple' | 'advanced'

/** The settings of each page. A star marks those that are hidden until the user turns on "Show advanced settings". */
const PAGES = {
  reading:
    'fontFamily fontScaling textAlignment narrationMode keepScreenAwake lineHeight* margins* twoPageSpread* zenMode* customFonts* pageColor* seekBar* menuHints* volumeKeys*',
  listening: 'speedAndAudio automaticRewind* speechModel* fennowMode*',
  podcasts: 'show newEpisodes speedAndSkips*',
  appearance: 'darkMode accentColor themes appIcon wallpaperColors customThemes* readaloudColor*',
  home: 'layout* shelfOrder welcomeCard openingBooks readingGoal startup bookDetailCards* tabBar* reduceHaptics*',
  sync: 'syncNow icloudSync wifiOnlyDownloads streamingPolicy autoSyncOnHome* wifiOnlySync* checkICloudStatus* syncDownloadSettings* simultaneousDownloads*',
  backup:
    'automatic copyToICloud backUpNow allBackups restore retention* whatToBackUp* passphrase* prologueImport*',
  linked: 'combineVersions suggestions groups ignoredPairs* findSuggestionsNow*',
  downloads: 'rows autoDelete limit deleteTiming* whileStreaming* coverCache* cleanUpLibraryData*',
  narration: 'voice textCleanup*',
}
/** By id, such as "home.layout". */
const SETTING_TIERS: ReadonlyMap<string, SettingTier> = new Map(
  Object.entries(PAGES).flatMap(([page, names]) =>
    names
      .split(' ')
      .map(
        (name) => [`${page}.${name.replace('*', '')}`, name.endsWith('*') ? 'advanced' : 'simple'] as const,
      ),
  ),
)

const settingTier = (id: string): SettingTier => SETTING_TIERS.get(id) ?? 'simple'
const isSettingShown = (id: string, showAdvanced: boolean) => showAdvanced || settingTier(id) === 'simple'
const showAdvancedSettingsOf = (preferences: { showAdvancedSettings: boolean } | undefined) =>
  preferences?.showAdvancedSettings === true

/** A settings page asks `shows` before it draws an advanced row. */
export function useAdvancedSettings() {
  const showAdvanced = showAdvancedSettingsOf(useGetGlobalPreferencesQuery().data)
  return useMemo(
    () => ({ showAdvanced, shows: (id: string) => isSettingShown(id, showAdvanced) }),
    [showAdvanced],
  )
}
