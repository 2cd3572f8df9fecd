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
const unknown = wanted.filter((name) => !(name in areas))
if (unknown.length) {
  console.error(`Can't measure ${unknown.join()}. There are: ${Object.keys(areas).join(', ')}`)
  process.exit(1)
}

const numbered = Array.from({ length: 20_000 }, (_, n) => ({ title: `Book ${(n * 104_729) % 20_011}` }))
const text = JSON.stringify(numbered)
const sortText = () => (JSON.parse(text) as typeof numbered).toSorted((a, b) => (a.title < b.title ? -1 : 1))
/** What `sortText` takes on the machine for which the limits by the clock were chosen. */
const FULL_SPEED_MS = 12.5
/**
 * How many times as long as there it takes just now. A shared machine can be half as fast for a minute, whatever the
 * app does.
 */
const slowness = async () => Math.max(1, (await medianOf(9, sortText)) / FULL_SPEED_MS)

const shown = (value: number, unit: string) => `${value.toFixed(value < 10 ? 2 : 0)} ${unit}`
/** A time without a yardstick is shown with the machine's slowness and without its effect. */
function line({ name, measured, yardstick, atMost, unit }: Measurement, slower: number) {
  const byClock = unit === 'ms' && yardstick === undefined
  const compared = measured / (yardstick ?? (byClock ? slower : 1))
  const show = (value: number) => (yardstick === undefined ? shown(value, unit) : shown(value, '×'))
  if (compared > atMost) process.exitCode = 1
  const cells = [
    shown(measured, unit),
    byClock ? shown(slower, '×') : yardstick === undefined ? '' : shown(yardstick, unit),
    show(compared),
    show(atMost),
    compared > atMost ? 'TOO SLOW' : 'ok',
  ]
  return name.padEnd(42) + cells.map((cell) => cell.padStart(12)).join('')
}

const { host, browser, page, close } = await openBarePage('bench/page.ts', openUnwatched)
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
    before = after
  }
}
await close()
