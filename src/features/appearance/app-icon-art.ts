import { APP_ICON_COLORWAYS, type AppIconMark } from '#app/core/preferences/app-icons.ts'

/* The app icons as SVG, for every symbol, colour and appearance. */

type Colors = { tile: string; page: string; ink: string }

const OPEN_BOOK = 'M32 19c-6-5-14-6-22-5v31c8-1 16 0 22 5 6-5 14-6 22-5V14c-8-1-16 0-22 5z'
const fill = (path: string, color: string) => `<path d="${path}" fill="${color}"/>`
const stroke = (path: string, color: string, width = 3.5) =>
  `<path d="${path}" fill="none" stroke="${color}" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round"/>`
const onBook =
  (bars: string, bookmark = '', width?: number) =>
  ({ page, ink }: Colors) =>
    fill(OPEN_BOOK, page) + stroke(bars, ink, width) + (bookmark && fill(bookmark, ink))

const DRAWINGS: Record<AppIconMark, (colors: Colors) => string> = {
  'resting-page': onBook('M18 28v6M25 25v13M32 24v18M39 25v13M46 28v6'),
  'said-aloud': onBook('M16 26v10M21.3 21v19M26.6 29v6M32 32v2M37.4 24v15M42.7 28v7M48 22v16', '', 2.8),
  'kept-place': onBook('M16 28v6M22 24v14M28 28v8', 'M39 14h9v19l-4.5-4-4.5 4z'),
  crescendo: onBook('M15 36v2M21 32v7M27 28v13M33 24v18M39 21v19', 'M44 13h6v27l-3-3-3 3z', 3),
  'first-edition': ({ page }) => stroke(`${OPEN_BOOK}M32 19v31M17 24h8M17 31h8M39 24h8M39 31h8`, page, 3),
}

export function appIconPreview(mark: AppIconMark, colorway: string): { light: string; dark: string } {
  const { swatchLight, swatchDark } =
    APP_ICON_COLORWAYS.find(({ id }) => id === colorway) ?? APP_ICON_COLORWAYS[0]!
  const draw = (colors: Colors) =>
    `data:image/svg+xml,${encodeURIComponent(
      `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 64 64"><rect width="64" height="64" rx="14" fill="${colors.tile}"/>${DRAWINGS[mark](colors)}</svg>`,
    )}`
  return {
    light: draw({ tile: swatchLight, page: '#fff', ink: swatchLight }),
    dark: draw({ tile: '#1c1b20', page: swatchDark, ink: '#1c1b20' }),
  }
}
