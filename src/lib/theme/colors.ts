/** Ten shades each, from the lightest to the darkest. */
const scales = {
  dark: '#C9C9C9 #b8b8b8 #828282 #696969 #424242 #3b3b3b #2e2e2e #242424 #1f1f1f #141414',
  gray: '#f8f9fa #f1f3f5 #e9ecef #dee2e6 #ced4da #adb5bd #868e96 #495057 #343a40 #212529',
  red: '#fff5f5 #ffe3e3 #ffc9c9 #ffa8a8 #ff8787 #ff6b6b #fa5252 #f03e3e #e03131 #c92a2a',
  pink: '#fff0f6 #ffdeeb #fcc2d7 #faa2c1 #f783ac #f06595 #e64980 #d6336c #c2255c #a61e4d',
  grape: '#f8f0fc #f3d9fa #eebefa #e599f7 #da77f2 #cc5de8 #be4bdb #ae3ec9 #9c36b5 #862e9c',
  violet: '#f3f0ff #e5dbff #d0bfff #b197fc #9775fa #845ef7 #7950f2 #7048e8 #6741d9 #5f3dc4',
  indigo: '#edf2ff #dbe4ff #bac8ff #91a7ff #748ffc #5c7cfa #4c6ef5 #4263eb #3b5bdb #364fc7',
  blue: '#e7f5ff #d0ebff #a5d8ff #74c0fc #4dabf7 #339af0 #228be6 #1c7ed6 #1971c2 #1864ab',
  cyan: '#e3fafc #c5f6fa #99e9f2 #66d9e8 #3bc9db #22b8cf #15aabf #1098ad #0c8599 #0b7285',
  teal: '#e6fcf5 #c3fae8 #96f2d7 #63e6be #38d9a9 #20c997 #12b886 #0ca678 #099268 #087f5b',
  green: '#ebfbee #d3f9d8 #b2f2bb #8ce99a #69db7c #51cf66 #40c057 #37b24d #2f9e44 #2b8a3e',
  lime: '#f4fce3 #e9fac8 #d8f5a2 #c0eb75 #a9e34b #94d82d #82c91e #74b816 #66a80f #5c940d',
  yellow: '#fff9db #fff3bf #ffec99 #ffe066 #ffd43b #fcc419 #fab005 #f59f00 #f08c00 #e67700',
  orange: '#fff4e6 #ffe8cc #ffd8a8 #ffc078 #ffa94d #ff922b #fd7e14 #f76707 #e8590c #d9480f',
  primary: '#eeedfa #d6d5f2 #b5b3e8 #918ede #746fd5 #5856d6 #4e4dc0 #4341a8 #38368e #2d2b74',
  brown: '#f7f3f2 #e8e6e5 #d2c9c6 #bdaaa4 #ab9087 #a17f74 #9d766a #896459 #7b594e #6d4b40',
} as const

const accents = {
  gold: '#fff8e1 #ffecb3 #ffe082 #ffd54f #ffca28 #ffc107 #ffb300 #ffa000 #ff8f00 #ff6f00',
  purple: '#faf5ff #f3e8ff #e9d5ff #d8b4fe #c084fc #a855f7 #9333ea #7e22ce #6b21a8 #581c87',
  blue: '#eff6ff #dbeafe #bfdbfe #93c5fd #60a5fa #3b82f6 #2563eb #1d4ed8 #1e40af #1e3a8a',
  pink: '#fdf2f8 #fce7f3 #fbcfe8 #f9a8d4 #f472b6 #ec4899 #db2777 #be185d #9d174d #831843',
  red: '#fff1f2 #ffe4e6 #fecdd3 #fda4af #fb7185 #f43f5e #e11d48 #be123c #9f1239 #881337',
  rose: '#fef2f2 #fee2e2 #fecaca #fca5a5 #f87171 #ef4444 #dc2626 #b91c1c #991b1b #7f1d1d',
  orange: scales.orange,
  indigo: scales.primary,
  yellow: scales.yellow,
  teal: '#f0fdfa #ccfbf1 #99f6e4 #5eead4 #2dd4bf #14b8a6 #0d9488 #0f766e #115e59 #134e4a',
  green: '#f0fdf4 #dcfce7 #bbf7d0 #86efac #4ade80 #22c55e #16a34a #15803d #166534 #14532d',
} as const
type Shade = 0 | 1 | 2 | 3 | 4 | 5 | 6 | 7 | 8 | 9
export type AccentName = keyof typeof accents
export type ColorName = 'white' | 'black' | `${keyof typeof scales}${Shade}`

/** Every fixed colour by its name, such as `gray9`. */
export const colors = Object.fromEntries([
  ['white', '#FFFFFF'],
  ['black', '#000000'],
  ...Object.entries(scales).flatMap(([scale, shades]) =>
    shades.split(' ').map((color, shade) => [`${scale}${shade}`, color]),
  ),
]) as Record<ColorName, string>

/** Shade 5 is the accent itself. */
export const accentPalettes = Object.fromEntries(
  Object.entries(accents).map(([name, shades]) => [name, Object.fromEntries(shades.split(' ').entries())]),
) as unknown as Record<AccentName, Record<Shade, string>>
