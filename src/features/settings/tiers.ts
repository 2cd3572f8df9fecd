import { useMemo } from 'react'
import { useGetGlobalPreferencesQuery } from '#app/store/preference-endpoints.ts'

export type SettingTier = 'simple' | 'advanced'

/** The settings of each page in order. A star marks those that are shown only with the advanced settings. */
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
export const isSettingShown = (id: string, showAdvanced: boolean) =>
  showAdvanced || settingTier(id) === 'simple'
const settingPage = (id: string): string => id.split('.')[0]!
export const settingsOnPage = (page: string, tier: SettingTier): string[] =>
  [...SETTING_TIERS.keys()].filter((id) => settingPage(id) === page && settingTier(id) === tier)
export const showAdvancedSettingsOf = (preferences: { showAdvancedSettings?: unknown } | null | undefined) =>
  preferences?.showAdvancedSettings === true

export function useAdvancedSettings() {
  const showAdvanced = showAdvancedSettingsOf(useGetGlobalPreferencesQuery().data)
  return useMemo(
    () => ({ showAdvanced, shows: (id: string) => isSettingShown(id, showAdvanced) }),
    [showAdvanced],
  )
}
