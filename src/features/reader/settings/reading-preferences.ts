import { skipToken } from '@reduxjs/toolkit/query'
import { toMerged } from 'es-toolkit/object'
import { isEqual } from 'es-toolkit/predicate'
import { useMemo } from 'react'
import { useWindowDimensions } from 'react-native'
import { perBookOverride } from '#app/core/preferences/book-preference-groups.ts'
import { type GlobalPreferences, defaultPreferences } from '#app/core/preferences/default-preferences.ts'
import {
  effectiveReadingProgression,
  libraryKeyFor,
  libraryReadsRightToLeft,
} from '#app/core/preferences/reading-direction.ts'
import { useSettings } from '#app/features/settings/use-settings.ts'
import type { EPUBViewProps } from '#app/platform/reader/epub-view.tsx'
import { IS_IPAD } from '#app/platform/system.ts'
import {
  useGetBookPreferencesQuery,
  useGetGlobalPreferencesQuery,
  useUpdateBookPreferenceMutation,
  useUpdateGlobalPreferenceMutation,
} from '#app/store/preference-endpoints.ts'
import { IS_IPHONE_DUO, useDisplayFeatures } from '#app/ui/layout/display-features.ts'
import { useColorTheme } from '#app/ui/theme/color-theme.ts'
import { getCustomFontUrl } from './custom-fonts.ts'
import { voduroColumnCount } from './page-layout.ts'
import { pageThemeChoices, pageThemeField, resolveVoduroPageTheme } from './page-themes.ts'

/** The global preferences with a book's own laid over them; the defaults until they have been read. */
export function useReadingPreferences(bookUuid?: string | null) {
  const globalRead = useGetGlobalPreferencesQuery()
  const bookRead = useGetBookPreferencesQuery(bookUuid ? { uuid: bookUuid } : skipToken)
  const global = globalRead.data ?? defaultPreferences
  const own = bookRead.currentData
  const preferences = useMemo<GlobalPreferences>(() => (own ? toMerged(global, own) : global), [global, own])
  return { preferences, global, own, loaded: !globalRead.isLoading && !bookRead.isLoading }
}

/** The global preferences, with writers for one of them and for fields of the group `voduro`. */
export function useGlobalReadingSettings() {
  const { preferences: global, loaded, update } = useSettings()
  const voduro = { ...defaultPreferences.voduro, ...global.voduro }
  const setVoduro = (fields: Partial<typeof voduro>) =>
    update({ name: 'voduro', value: { ...voduro, ...fields } })
  return { global, voduro, update, setVoduro, loaded }
}

/** Without a book the controls write the global values; with one, only what differs from them. */
export function useTypographyControls(bookUuid?: string | null) {
  const { preferences, global } = useReadingPreferences(bookUuid)
  const [updateGlobal] = useUpdateGlobalPreferenceMutation()
  const [updateBook] = useUpdateBookPreferenceMutation()
  return {
    preferences,
    setTypography: (value: GlobalPreferences['typography']) =>
      bookUuid
        ? updateBook({ bookUuid, name: 'typography', value: perBookOverride(global.typography, value) })
        : updateGlobal({ name: 'typography', value }),
    setLayout: (value: GlobalPreferences['layout']) =>
      bookUuid
        ? updateBook({ bookUuid, name: 'layout', value: perBookOverride(global.layout, value) })
        : updateGlobal({ name: 'layout', value }),
    isDefault: isEqual(preferences.typography, defaultPreferences.typography),
    resetToDefaults: () => updateGlobal({ name: 'typography', value: defaultPreferences.typography }),
  }
}

/** The names of the page's themes. One that no longer exists, as after a restore, is null: the page follows the app. */
function pageThemeNames({ colorThemes, voduro }: GlobalPreferences) {
  const nameFor = (dark: boolean) => resolveVoduroPageTheme(colorThemes, voduro, dark)?.name ?? null
  return { pageLightTheme: nameFor(false), pageDarkTheme: nameFor(true) }
}

export function usePageThemeControls(bookUuid: string) {
  const { preferences, global, own } = useReadingPreferences(bookUuid)
  const [updateBook] = useUpdateBookPreferenceMutation()
  const base = pageThemeNames(global)
  const page = { ...own?.voduro, ...pageThemeNames(preferences) }
  return {
    page,
    themesFor: (dark: boolean) => pageThemeChoices(global.colorThemes, dark),
    setPageTheme: (dark: boolean, name: string | null) =>
      updateBook({
        bookUuid,
        name: 'voduro',
        value: perBookOverride(base, { ...page, [pageThemeField(dark)]: name }),
      }),
    appThemeName: (dark: boolean) => (dark ? global.darkTheme : global.lightTheme),
  }
}

/** The page's colours: its own theme for the app's current mode, else the app's. */
function useVoduroColorTheme(preferences?: GlobalPreferences) {
  const app = useColorTheme()
  const { data: global } = useGetGlobalPreferencesQuery()
  const inScope = preferences ?? global
  const theme = resolveVoduroPageTheme(inScope?.colorThemes, inScope?.voduro, app.dark)
  const { foreground, background } = theme ?? app
  const dark = theme?.isDark ?? app.dark
  return useMemo(() => ({ foreground, background, dark }), [foreground, background, dark])
}

/** All that decides how `EPUBView` lays a book out. The hidden view and the real one must agree on it. */
export function usePageLook(
  { preferences, global, own }: Omit<ReturnType<typeof useReadingPreferences>, 'loaded'>,
  serverUuid: string | null,
) {
  const { typography, layout, readaloudColor } = preferences
  const { width, height } = useWindowDimensions()
  const { hinge } = useDisplayFeatures()
  const colorTheme = useVoduroColorTheme(preferences)
  const customFonts = useMemo(
    () => preferences.customFonts.map((font) => ({ ...font, uri: getCustomFontUrl(font.filename) })),
    [preferences.customFonts],
  )
  return {
    fontScale: typography.scale,
    lineHeight: typography.lineHeight,
    textAlign: typography.alignment === 'left' ? 'left' : 'justify',
    fontFamily: typography.fontFamily,
    columnCount: voduroColumnCount({
      isDuo: IS_IPHONE_DUO,
      isPad: IS_IPAD,
      hinge: hinge?.status,
      landscape: width > height,
      saved: layout.columns,
      landscapePages: layout.landscapePages,
    }),
    readaloudColor,
    colorTheme,
    customFonts,
    readingProgression: effectiveReadingProgression({
      bookSetting: own?.readingDirection,
      libraryRightToLeft: libraryReadsRightToLeft(global.rightToLeftLibraries, libraryKeyFor(serverUuid)),
    }),
  } satisfies Partial<EPUBViewProps>
}
