import { omit } from 'es-toolkit/object'
import { isEqual } from 'es-toolkit/predicate'
import { type CustomFont, fitToLines, type Typeface } from '#app/platform/reader/document/typefaces.ts'
import type { Size } from './page-size.ts'
import { isDark, linesOf, type Look, markStyles, pageStyles, paper } from './page-styles.ts'
import type { LayoutSettings } from './pane.ts'
import type { Section } from './sections.ts'

/* Converts the user's settings to those of the layout. */

export type ReaderSettings = Look & {
  customFonts: CustomFont[]
  columnCount: 'auto' | '1' | '2'
  readingProgression: 'ltr' | 'rtl' | 'auto'
  topMargin: number
  bottomMargin: number
  /** There is a bar directly below the text. */
  bottomDocked: boolean
  /** The height of the bars at the bottom that are shown with the menus. */
  barHeight: number
}

const withoutMargins = (settings: ReaderSettings) =>
  omit(settings, ['topMargin', 'bottomMargin', 'bottomDocked', 'barHeight'])
export const differOnlyInMargins = (a: ReaderSettings, b: ReaderSettings): boolean =>
  isEqual(withoutMargins(a), withoutMargins(b))

/** The space for what the app shows at the page's edges. */
const EDGES = { top: 44, bottom: 40, docked: 16, aboveBar: 4 }

/** In letters of the text. */
const WIDEST_COLUMN = 34
const NARROWEST_SPREAD = 42

export const isLandscape = ({ width, height }: Size) => width > height

export function layoutSettingsFor(settings: ReaderSettings, typeface: Typeface, view: Size): LayoutSettings {
  const { columnCount, fontFamily } = settings
  const lines = linesOf(settings, view)
  const { isCustom } = typeface
  const rules = fitToLines(typeface, fontFamily, lines)
  const hasRoomForTwo =
    isLandscape(view) && (columnCount === '2' || view.width >= Math.max(700, lines.size * NARROWEST_SPREAD))
  return {
    columns: columnCount !== '1' && hasRoomForTwo ? 2 : 1,
    maxColumnWidth: lines.size * WIDEST_COLUMN,
    styles: (page, language) => pageStyles(settings, { page, window: view, language, rules, isCustom }),
    background: isDark(settings.colorTheme.background) ? null : settings.colorTheme.background,
    faces: typeface.faces,
    marks: markStyles({ ...settings, colorTheme: paper }),
  }
}

/**
 * Returns the margins above and below a section. Flowing text always leaves space for the bars, so that no line moves
 * when they appear. A fixed page shrinks while they are shown.
 */
export function marginsFor(settings: ReaderSettings, { fixed }: Section, menusUp: boolean) {
  const { topMargin, bottomMargin, bottomDocked, barHeight } = settings
  if (fixed && !menusUp) return { top: topMargin, bottom: bottomMargin }
  const belowText = bottomDocked ? EDGES.docked : Math.max(EDGES.bottom, barHeight + EDGES.aboveBar)
  return { top: topMargin + EDGES.top, bottom: bottomMargin + belowText }
}
