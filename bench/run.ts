/*
 * Measures the areas named as arguments, or all of them in the table's order, and prints a row for
 * each measurement. An area is a generator that works on the shared stage and yields one result at
 * a time, so its rows are printed as they come. The speed of the machine is sampled before and
 * after each result, and the mean of the two samples is what a plain time in milliseconds is
 * divided by. A result above its limit sets the exit code to 1, but the other areas still run and
 * the page is closed at the end.
 */
import { openBarePage } from '../test/bare-page.ts'
import { type Area, type Measurement, medianOf, type Stage } from './measure.ts'
import { openUnwatched } from './unwatched.ts'

// In this order, because the last one measures the memory after the others
const areas: Record<string, () => Promise<Area>> = {
  database: async () => (await import('./database.ts')).database,
  library: async () => (await import('./library.ts')).library,
  transfers: async () => (await import('./transfers.ts')).transfers,
  audio: async () => (await import('./audio.ts')).audio,
  reader: async () => (await import('./reader.ts')).reader,
  importing: async () => (await import('./importing.ts')).importing,
  reading: async () => (await import('./reading.ts')).reading,
  listening: async () => (await import('./listening.ts')).listening,
  streaming: async () => (await import('./streaming.ts')).streaming,
  firstPaint: async () => (await import('./first-paint.ts')).firstPaint,
  startUp: async () => (await import('./start.ts')).startUp,
  browsing: async () => (await import('./browsing.ts')).browsing,
  backups: async () => (await import('./backups.ts')).backups,
  interfaceKit: async () => (await import('./interface.ts')).interfaceKit,
  servers: async () => (await import('./servers.ts')).servers,
  catalogs: async () => (await import('./catalogs.ts')).catalogs,
  deepView: async () => (await import('./deep-view.ts')).deepView,
  narration: async () => (await import('./narration.ts')).narration,
  transcription: async () => (await import('./transcription.ts')).transcription,
  readalouds: async () => (await import('./readalouds.ts')).readalouds,
  linking: async () => (await import('./linking.ts')).linking,
  memory: async () => (await import('./memory.ts')).memory,
}
const wanted = process.argv.slice(2)
const chosen = wanted.length ? wanted : Object.keys(areas)
/**
 * Checked before the page is opened, so that a mistyped name ends the run at once.
 */
const unknown = wanted.filter((name) => !(name in areas))
if (unknown.length) {
  console.error(`Can't measure ${unknown.join()}. There are: ${Object.keys(areas).join(', ')}`)
  process.exit(1)
}

/**
 * The two factors have no common divisor, so the 20,000 titles all differ and come unsorted: 0,
 * 4674, 9348, 14022, 18696, 3359. The comparison in `sortText` never returns 0 and relies on that.
 */
const numbered = Array.from({ length: 20_000 }, (_, n) => ({ title: `Book ${(n * 104_729) % 20_011}` }))
const numberedText = JSON.stringify(numbered)
const sortText = () =>
  (JSON.parse(numberedText) as typeof numbered).toSorted((a, b) => (a.title < b.title ? -1 : 1))
/** The time of `sortText` on the machine for which the limits were chosen. */
const FULL_SPEED_MS = 12.5
/** How many times slower than that machine this one is just now. A shared one can be half as fast for a minute. */
const slowness = async () => Math.max(1, (await medianOf(9, sortText)) / FULL_SPEED_MS)

const shown = (value: number, unit: string) => `${value.toFixed(value < 10 ? 2 : 0)} ${unit}`

/** Returns by what a measurement is divided before it is compared with its limit, so that a slow machine changes nothing. */
function divisorOf({ yardstick, unit }: Measurement, slower: number): { divisor: number; text: string } {
  // A yardstick takes precedence over the speed of the machine. 300 ms beside a yardstick of 200
  // ms compare as 1.5 ×; without one, on a machine 1.5 times slower, they compare as 200 ms.
  // Seconds, rows and percentages without a yardstick stay as they are.
  if (yardstick !== undefined) return { divisor: yardstick, text: shown(yardstick, unit) }
  if (unit === 'ms') return { divisor: slower, text: shown(slower, '×') }
  return { divisor: 1, text: '' }
}

function line(measurement: Measurement, slower: number) {
  const { name, measured, yardstick, atMost, unit } = measurement
  const { divisor, text } = divisorOf(measurement, slower)
  const compared = measured / divisor
  const comparedUnit = yardstick === undefined ? unit : '×'
  // Sets only the exit code, because `process.exit` would skip the remaining areas and `close`.
  if (compared > atMost) process.exitCode = 1
  const cells = [
    shown(measured, unit),
    text,
    shown(compared, comparedUnit),
    shown(atMost, comparedUnit),
    compared > atMost ? 'TOO SLOW' : 'ok',
  ]
  return name.padEnd(42) + cells.map((cell) => cell.padStart(12)).join('')
}

const { host, browser, page, close } = await openBarePage('bench/page.ts', openUnwatched)
/**
 * The page's address for the bare scheme becomes a prefix, so `mediaAddress` needs no further call
 * into the page for a file.
 */
const prefix = await page.evaluate(() => app.fileAddress('file://'))
const stage: Stage = { host, browser, page, mediaAddress: (uri) => prefix + uri.slice('file://'.length) }
console.log(
  ''.padEnd(42) +
    ['measured', 'yardstick', 'compared', 'at most', ''].map((title) => title.padStart(12)).join(''),
)
for (const name of chosen) {
  let before = await slowness()
  for await (const one of (await areas[name]!())(stage)) {
    const after = await slowness()
    console.log(line(one, (before + after) / 2))
    // The sample after one result is also the one before the next, which saves a round of sorting.
    before = after
  }
}
await close()
