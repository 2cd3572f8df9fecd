// Writes public/fonts/ and src/fonts.css from the packages of the typefaces. Whoever needs them imports this file.
import { copyFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import subsetFont from 'subset-font'
import { removeNow } from '../host/files/move-and-remove.ts'
import { ANDROID_SYMBOL_FONT, ANDROID_SYMBOL_FONT_FILLED, allSymbolGlyphs } from '../src/ui/icons/symbols.ts'

const out = 'public/fonts/'
removeNow(out)
mkdirSync(out, { recursive: true })
let css = ''

/** Copies a typeface. Its packages have a rule for each script, so that a page loads only the letters that it shows. */
function typeface(name: string, rules: string[], family: string): string {
  const from = `node_modules/${name}/`
  copyFileSync(`${from}LICENSE`, `${out}${family.replaceAll(' ', '-')}-LICENSE.txt`)
  const read = (file: string) =>
    readFileSync(`${from}${file}.css`, 'utf8')
      // Each names the file that its rule loads
      .replaceAll(/\/\* .*? \*\/\n/g, '')
      .replaceAll(/font-family: [^;]+/g, `font-family: '${family}'`)
      .replaceAll(/src: url\(\.\/files\/([^)]+)\)[^;]*/g, (_, woff2: string) => {
        copyFileSync(`${from}files/${woff2}`, out + woff2)
        return `src: url(/fonts/${woff2}) format('woff2')`
      })
  return rules.map(read).join('')
}
css += typeface('@fontsource-variable/source-sans-3', ['wght', 'wght-italic'], 'Source Sans 3')
css += typeface('@fontsource/young-serif', ['400'], 'Young Serif')
// With the typefaces' own metrics, capitals are above the middle of their line, and labels wouldn't be aligned with
// their icons
css = css.replaceAll(
  'font-display: swap;',
  'font-display: swap;\n  ascent-override: 100%;\n  descent-override: 30%;',
)

// The typefaces for books, by the names in the settings. The reader loads the rules of the chosen one
for (const [family, name, rules] of [
  ['Literata', '@fontsource-variable/literata', ['opsz', 'opsz-italic']],
  ['Rozove', '@fontsource-variable/source-serif-4', ['opsz', 'opsz-italic']],
  ['Ravurozur', '@fontsource-variable/source-sans-3', ['wght', 'wght-italic']],
  ['OpenDyslexic', '@fontsource/opendyslexic', ['400', '400-italic', '700', '700-italic']],
] as const)
  writeFileSync(`${out}${family}.css`, typeface(name, [...rules], family))

const symbols = 'node_modules/@expo-google-fonts/material-symbols/'
copyFileSync(`${symbols}LICENSE_FONT`, `${out}symbols-LICENSE.txt`)
for (const [family, weight] of [
  [ANDROID_SYMBOL_FONT, '400Regular'],
  [ANDROID_SYMBOL_FONT_FILLED, '400Regular_Filled'],
] as const) {
  const whole = readFileSync(`${symbols}${weight}/MaterialSymbols_${weight}.ttf`)
  writeFileSync(`${out}${family}.woff2`, await subsetFont(whole, allSymbolGlyphs, { targetFormat: 'woff2' }))
  // Until the font has loaded, symbols are invisible: any other font would show a box
  css += `@font-face {
  font-family: ${family};
  font-display: block;
  src: url(/fonts/${family}.woff2) format('woff2');
}
`
}
writeFileSync('src/fonts.css', css)
