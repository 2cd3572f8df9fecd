/** In the order in which they are offered. */
export const HIGHLIGHT_COLORS = [
  { key: 'yellow', name: 'Yellow', swatch: '#FFD60A', rgb: '255, 255, 0' },
  { key: 'red', name: 'Red', swatch: '#FF6B6B', rgb: '255, 0, 0' },
  { key: 'green', name: 'Green', swatch: '#34D399', rgb: '0, 255, 0' },
  { key: 'blue', name: 'Blue', swatch: '#60A5FA', rgb: '0, 0, 255' },
  { key: 'magenta', name: 'Magenta', swatch: '#F472B6', rgb: '255, 0, 255' },
] as const

function colorTables(alpha: number) {
  const table: Record<string, string | undefined> = Object.fromEntries(
    HIGHLIGHT_COLORS.map(({ key, rgb }) => [key, `rgba(${rgb}, ${alpha})`]),
  )
  return { light: table, dark: table }
}
export const highlightTints = colorTables(0.3)
export const highlightUnderlines = colorTables(0.5)
