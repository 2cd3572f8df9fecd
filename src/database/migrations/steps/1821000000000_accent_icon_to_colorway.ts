import {
  deletePreferences,
  insertMissingPreferences,
  readPreference,
  writePreference,
} from '#app/database/migrations/preference-rows.ts'
import type { Handle } from '#app/database/migrations/statements.ts'
import { recordOf } from '#app/lib/json/loose-json.ts'

/** The hue of each icon in degrees. */
const colorways = {
  violet: 253,
  cornflower: 218,
  verdigris: 194,
  fern: 152,
  moss: 96,
  brass: 44,
  ochre: 26,
  vermilion: 8,
  foxglove: 336,
  amethyst: 292,
}
const ownAccents = ['#6f58c4', '#907ee0', '#6a50cc']
const namedColors: Record<string, string> = {
  indigo: '#4b0082',
  purple: '#800080',
  violet: '#ee82ee',
  blue: '#0000ff',
  teal: '#008080',
  cyan: '#00ffff',
  green: '#008000',
  yellow: '#ffff00',
  orange: '#ffa500',
  red: '#ff0000',
  pink: '#ffc0cb',
  magenta: '#ff00ff',
  brown: '#a52a2a',
}

function hueAndSaturation(color: string) {
  const digits = /^#(?:([0-9a-f]{3})|([0-9a-f]{6}))$/.exec(color)
  if (!digits) return
  const full = digits[2] ?? digits[1]!.replace(/./g, '$&$&')
  const [red, green, blue] = [0, 2, 4].map((at) => parseInt(full.slice(at, at + 2), 16) / 255) as [
    number,
    number,
    number,
  ]
  const highest = Math.max(red, green, blue)
  const range = highest - Math.min(red, green, blue)
  if (range === 0) return { hue: 0, saturation: 0 }
  const sixth =
    highest === red
      ? ((green - blue) / range) % 6
      : highest === green
        ? (blue - red) / range + 2
        : (red - green) / range + 4
  return {
    hue: (60 * sixth + 360) % 360,
    saturation: range / (1 - Math.abs(2 * highest - range - 1)),
  }
}

/** Returns the app icon whose colour is closest to an accent colour. */
export function colorwayForAccent(accent: string): string {
  const name = accent.trim().toLowerCase()
  if (ownAccents.includes(name)) return 'violet'
  const color = hueAndSaturation(name.startsWith('#') ? name : (namedColors[name] ?? ''))
  if (!color || color.saturation < 0.18) return 'violet'
  let best = { colorway: 'violet', distance: 360 }
  for (const [colorway, hue] of Object.entries(colorways)) {
    const apart = Math.abs(color.hue - hue)
    const distance = Math.min(apart, 360 - apart)
    if (distance < best.distance) best = { colorway, distance }
  }
  return best.colorway
}

export async function up(db: Handle) {
  const matched = (await readPreference(db, 'matchIconToAccent')) !== false
  const accent = matched && (await readPreference(db, 'accentColor'))
  const colorway = typeof accent === 'string' ? colorwayForAccent(accent) : 'violet'
  if (colorway !== 'violet') {
    const icon = recordOf(await readPreference(db, 'appIconSelection'))
    await writePreference(db, 'appIconSelection', {
      mark: icon.mark ?? 'resting-page',
      pin: icon.pin ?? 'auto',
      colorway,
    })
  }
  await deletePreferences(db, 'matchIconToAccent')
}
export const down = (db: Handle) => insertMissingPreferences(db, { matchIconToAccent: true })
