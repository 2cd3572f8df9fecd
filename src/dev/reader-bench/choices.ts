import type { ColorTheme } from '#app/platform/reader/layout/page-styles.ts'
import { booksOwn } from '#app/platform/reader/document/typefaces.ts'

export const themes: Record<string, ColorTheme> = {
  White: { foreground: '#1c1c1e', background: '#ffffff' },
  Sepia: { foreground: '#4b3a28', background: '#f4ecd8' },
  Dark: { foreground: '#dee2e6', background: '#212529' },
  Black: { foreground: '#f1f3f5', background: '#000000' },
}

type Option = [value: string, label: string]
const named = (names: string[]) => names.map((name): Option => [name, name])
/** What can be chosen for the pages. Each choice stands in the address, so that a script or a link can ask for it. */
export const choices = {
  page: { title: 'Page', options: named(Object.keys(themes)) },
  font: { title: 'Font', options: named(['Literata', 'Rozove', 'Ravurozur', 'OpenDyslexic', booksOwn]) },
  scale: {
    title: 'Size',
    options: [
      ['0.7', 'Small'],
      ['1.1', 'Medium'],
      ['1.5', 'Large'],
      ['2', 'Very large'],
    ],
  },
  align: {
    title: 'Lines',
    options: [
      ['justify', 'Even on both sides'],
      ['left', 'Even on one side'],
    ],
  },
  columns: {
    title: 'Columns',
    options: [
      ['auto', 'As they fit'],
      ['1', 'One'],
      ['2', 'Two'],
    ],
  },
} satisfies Record<string, { title: string; options: Option[] }>

export type Choice = keyof typeof choices
export type Choices = { [K in Choice]?: string }

export const withDefaults = (chosen: Choices, dark: boolean): Record<Choice, string> => ({
  page: chosen.page && chosen.page in themes ? chosen.page : dark ? 'Dark' : 'White',
  font: chosen.font ?? 'Literata',
  scale: chosen.scale ?? '1.1',
  align: chosen.align ?? 'justify',
  columns: chosen.columns ?? 'auto',
})
