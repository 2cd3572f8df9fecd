/*
 * The app's icons on a phone's home screen. The system identifies each by a name, which consists of the drawing, its
 * colour, and whether it stays light or dark.
 */
const marks = [
  {
    mark: 'resting-page',
    label: 'Resting on the Page',
    description: 'Open book icon with a centered waveform. The default.',
    /** In the default colourway; null is the icon that the app was installed with. */
    baseName: null,
    setName: 'AppIconRestingPage',
  },
  {
    mark: 'said-aloud',
    label: 'Said Aloud',
    description: "The same wave, re-cut to the shape of the app's name spoken.",
    baseName: 'AppIconSaidAloud',
    setName: 'AppIconSaidAloud',
  },
  {
    mark: 'kept-place',
    label: 'Kept Place',
    description: 'Open book icon with a bookmark and audio bars.',
    baseName: 'AppIconKeptPlace',
    setName: 'AppIconKeptPlace',
  },
  {
    mark: 'crescendo',
    label: 'Crescendo',
    description: 'Open book with a tall rising waveform and a long bookmark.',
    baseName: 'AppIconCrescendo',
    setName: 'AppIconCrescendo',
  },
  {
    mark: 'first-edition',
    label: 'First Edition',
    description: 'The original app icon.',
    baseName: 'AppIconFirstEdition',
    setName: 'AppIconFirstEdition',
  },
] as const

const colorways = [
  { id: 'violet', label: 'Violet', swatchLight: '#6a50cc', swatchDark: '#907ee0' },
  { id: 'cornflower', label: 'Cornflower', swatchLight: '#4d79c7', swatchDark: '#7ea1dd' },
  { id: 'verdigris', label: 'Verdigris', swatchLight: '#4daac7', swatchDark: '#7ec7dd' },
  { id: 'fern', label: 'Fern', swatchLight: '#4dc78e', swatchDark: '#7eddb1' },
  { id: 'moss', label: 'Moss', swatchLight: '#7ec74d', swatchDark: '#a4dd7e' },
  { id: 'brass', label: 'Brass', swatchLight: '#c7a64d', swatchDark: '#ddc37e' },
  { id: 'ochre', label: 'Ochre', swatchLight: '#c7824d', swatchDark: '#dda77e' },
  { id: 'vermilion', label: 'Vermilion', swatchLight: '#c75d4d', swatchDark: '#dd8b7e' },
  { id: 'foxglove', label: 'Foxglove', swatchLight: '#c74d7e', swatchDark: '#dd7ea4' },
  { id: 'amethyst', label: 'Amethyst', swatchLight: '#b64dc7', swatchDark: '#d07edd' },
  { id: 'mono', label: 'Black and White', swatchLight: '#3d3d3d', swatchDark: '#bdbdbd' },
] as const

export type AppIconMark = (typeof marks)[number]['mark']
export type AppIconColorway = (typeof colorways)[number]
export type AppIconPin = 'auto' | 'light' | 'dark'

export const APP_ICON_OPTIONS = marks
export const APP_ICON_COLORWAYS: readonly AppIconColorway[] = colorways
const DEFAULT_COLORWAY: AppIconColorway['id'] = 'violet'

/** Every drawing comes in all of them. */
export const colorwaysForMark = (_mark: string): readonly AppIconColorway[] => APP_ICON_COLORWAYS
const isColorwayAvailable = (mark: string, colorway: string): boolean =>
  colorwaysForMark(mark).some(({ id }) => id === colorway)

/** Null is the icon that the app was installed with. */
export function resolveAppIconName(
  mark: string,
  colorway: string = DEFAULT_COLORWAY,
  pin: string = 'auto',
): string | null {
  // A backup or another device can name one that this version doesn't know
  const { baseName, setName } = marks.find((each) => each.mark === mark) ?? marks[0]
  const inDefault = colorway === DEFAULT_COLORWAY || !isColorwayAvailable(mark, colorway)
  const name = inDefault ? baseName : setName + colorway[0]!.toUpperCase() + colorway.slice(1)
  if (pin === 'auto') return name
  return (name ?? 'AppIcon') + (pin === 'light' ? 'Light' : 'Dark')
}

const markOf = (name: string | null) =>
  marks.find(({ baseName }) => baseName && name?.includes(baseName.slice('AppIcon'.length))) ?? marks[0]
export const markFromIconName = (name: string | null): AppIconMark => markOf(name).mark
export const appIconLabel = (name: string | null): string => markOf(name).label

export function colorwayFromIconName(name: string | null): AppIconColorway['id'] {
  const { setName } = markOf(name)
  const own = name?.startsWith(setName) ? name.slice(setName.length).replace(/(?:Light|Dark)$/, '') : ''
  const found = colorways.find(({ id }) => id === own.slice(0, 1).toLowerCase() + own.slice(1))
  return found?.id ?? DEFAULT_COLORWAY
}

export function pinFromIconName(name: string | null): AppIconPin {
  if (name?.endsWith('Light')) return 'light'
  return name?.endsWith('Dark') ? 'dark' : 'auto'
}
