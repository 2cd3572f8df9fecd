import { expect, onTestFinished, test, vi } from 'vitest'
import { parentOf } from '#app/core/files/file-operations.ts'
import { type ColorTheme, defaultPreferences } from '#app/core/preferences/default-preferences.ts'
import { getCustomFontUrl } from '#app/features/reader/settings/custom-fonts.ts'
import { typefaceOf } from '#app/platform/reader/document/typefaces.ts'
import { files } from '#app/platform/storage/files.ts'
import { cacheDirectory, dataDirectory } from '#app/platform/storage/folders.ts'
import { customFontOf, deleteFontFile, installFont, isFontTaken, removeCustomFont } from './custom-fonts.ts'
import {
  isThemeNameAvailable,
  releaseThemeReferences,
  retargetThemeReferences,
  themeDeleteMessage,
} from './theme-references.ts'
import { themeTileLayout } from './theme-tile-layout.ts'

const theme = (name: string, isDark = false): ColorTheme => ({
  name,
  isDark,
  foreground: '#000000',
  background: '#ffffff',
})
const [day, paper, night] = [theme('Day'), theme('Paper'), theme('Night', true)]
const page = (pageLightTheme: string | null) => ({ ...defaultPreferences.voduro, pageLightTheme })
const preferences = { lightTheme: 'Day', darkTheme: 'Night', voduro: page('Day') }

test.each([
  ['renamed', theme('Dawn'), [paper], { lightTheme: 'Dawn', voduro: page('Dawn') }],
  ['made dark', theme('Day', true), [night, paper], { lightTheme: 'Paper', voduro: page(null) }],
  [
    'made dark as the last light one',
    theme('Dusk', true),
    [night],
    { lightTheme: 'Dusk', voduro: page(null) },
  ],
])('the theme in use is %s', (_, edited, others, changes) => {
  expect(retargetThemeReferences(preferences, [edited, ...others], day, edited)).toEqual(changes)
})

test.each([
  ['in use', day, [night, paper], { lightTheme: 'Paper', voduro: page(null) }],
  ['the last of its kind', night, [day], {}],
  ['unused', paper, [day, night], {}],
])('a deleted theme was %s', (_, deleted, left, changes) => {
  expect(releaseThemeReferences(preferences, left, deleted)).toEqual(changes)
})

test.each([
  ['Day', day, ' It is in use, so "Paper" becomes your light theme.'],
  ['Night', night, ' It is in use, and you have no other dark theme.'],
  ['Paper', paper, ''],
])('the question before deleting %s says whether it is in use', (name, deleted, warning) => {
  expect(themeDeleteMessage(preferences, [day, night, paper], deleted)).toBe(
    `"${name}" will be removed from your custom themes.${warning}`,
  )
})

test('a theme may keep its name, but not take that of another', () => {
  const free = ['  ', 'Day', 'Night ', 'night'].filter((name) =>
    isThemeNameAvailable([day, night], name, 'Day'),
  )
  expect(free).toEqual(['Day', 'night'])
})

test.each([
  [358, 3, 111, 148],
  [474, 3, 150, 200],
  [475, 4, 109, 145],
  [NaN, 3, 0, 0],
])('a width of %d holds %d tiles of %d × %d', (width, columns, tileWidth, tileHeight) => {
  expect(themeTileLayout(width)).toEqual({ columns, tileWidth, tileHeight })
})

test('a font’s name can neither leave the folder nor overwrite the file of another font', () => {
  const file = { name: 'a.ttf', mimeType: null }
  expect(customFontOf('../..\\%2e#', file).filename).toBe('.._..__2e_.ttf')
  const fonts = [customFontOf('My Serif', file)]
  expect(['my_serif', 'My Sans'].map((name) => isFontTaken(fonts, customFontOf(name, file)))).toEqual([
    true,
    false,
  ])
})

test('deleting a font that another device named deletes nothing else', async () => {
  const kept = [`${dataDirectory}fonts/kept.ttf`, `${dataDirectory}Books/kept`]
  for (const uri of kept) {
    await files.makeDirectoryAsync(parentOf(uri), { intermediates: true })
    await files.writeText(uri, 'kept')
  }
  for (const filename of ['', '.', '../Books', '%2e%2e/Books', '..%252fBooks', 'x/../kept.ttf'])
    await deleteFontFile({ name: 'Synced', type: 'ttf', filename })
  expect(await Promise.all(kept.map(files.exists))).toEqual([true, true])
})

test('books are shown in the font that takes the name of a deleted one', async () => {
  onTestFinished(() => void vi.unstubAllGlobals())
  const font = customFontOf('Mine', { name: 'a.ttf', mimeType: null })
  const uri = getCustomFontUrl(font.filename)
  const FontFace = vi.fn(function (this: FontFace) {
    this.load = async () => this
  })
  vi.stubGlobal('FontFace', FontFace)
  vi.stubGlobal('document', { fonts: new Set() })
  vi.stubGlobal('fetch', async () => new Response(await files.readText(uri)))
  const picked = `${cacheDirectory}picked.ttf`
  for (const content of ['first', 'second']) {
    await files.writeText(picked, content)
    await installFont(font, picked)
    await typefaceOf('Mine', [{ ...font, uri }])
    expect(FontFace).toHaveBeenLastCalledWith('Mine', new TextEncoder().encode(content).buffer)
    expect(document.fonts.size).toBe(1)
    await deleteFontFile(font)
  }
})

test('only deleting the reading font changes the typography', () => {
  const typography = { ...defaultPreferences.typography, fontFamily: 'Mine' }
  expect(removeCustomFont({ customFonts: [], typography }, 'Mine').typography?.fontFamily).toBe('Literata')
  expect(removeCustomFont({ customFonts: [], typography }, 'Other').typography).toBeUndefined()
})
