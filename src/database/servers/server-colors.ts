import type { ServerProvider } from '#app/database/schema.ts'
import { legible, luminance } from '#app/lib/theme/legible-text.ts'
import { PROVIDER_FACTS } from './provider-facts.ts'

const SERVER_COLOR_PALETTE = {
  indigo: '#5856d6',
  gold: '#ffc107',
  green: '#22c55e',
  blue: '#3b82f6',
  purple: '#9333ea',
  teal: '#14b8a6',
  orange: '#ff922b',
  pink: '#ec4899',
  red: '#f43f5e',
  yellow: '#fcc419',
  rose: '#ef4444',
} as const
type ColorName = keyof typeof SERVER_COLOR_PALETTE

export const NEUTRAL_SERVER_COLOR = '#8e8e93'
const LIGHT_FILL_LUMINANCE = 0.35

/** The providers' own colours come last, so that they stay free for their first server. */
const ASSIGNMENT_ORDER: readonly ColorName[] = [
  'purple',
  'teal',
  'orange',
  'pink',
  'red',
  'yellow',
  'rose',
  'blue',
  'green',
  'gold',
  'indigo',
]

export function providerDefaultColor(provider: ServerProvider | null | undefined): string {
  const name = provider && PROVIDER_FACTS[provider].color
  return name ? SERVER_COLOR_PALETTE[name] : NEUTRAL_SERVER_COLOR
}

/** Picks a colour that no other server has, as long as one is left. */
export function assignServerColor(
  provider: ServerProvider,
  colors: readonly (string | null | undefined)[],
): string {
  const used = new Set(colors.map((color) => color?.toLowerCase()))
  const preferred = providerDefaultColor(provider)
  const choices = [preferred, ...ASSIGNMENT_ORDER.map((name) => SERVER_COLOR_PALETTE[name])]
  return choices.find((color) => !used.has(color)) ?? preferred
}

export const serverColorHex = ({
  color,
  provider,
}: {
  color?: string | null
  provider?: ServerProvider | null
}): string => (color && /^#[\da-f]{6}$/i.test(color) ? color : providerDefaultColor(provider))

/** The colour of text on a badge that is filled with a server's colour. */
export const badgeForeground = (fill: string): string =>
  luminance(fill) > LIGHT_FILL_LUMINANCE ? '#1c1c1e' : '#ffffff'
/** A server's colour as a badge has it: moved as far as its text needs to be read. */
export const badgeFill = (color: string): string => legible(color, [badgeForeground(color)])
