import { openBarePage } from '../test/bare-page.ts'
import type { Area, Measurement, Stage } from './measure.ts'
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

const shown = (value: number, unit: string) => `${value.toFixed(value < 10 ? 2 : 0)} ${unit}`
function line({ name, measured, yardstick, atMost, unit }: Measurement) {
  const ratio = yardstick === undefined ? measured : measured / yardstick
  if (ratio > atMost) process.exitCode = 1
  const limit = yardstick === undefined ? shown(atMost, unit) : `${atMost} ×`
  const cells = [
    shown(measured, unit),
    yardstick === undefined ? '' : shown(yardstick, unit),
    yardstick === undefined ? '' : `${ratio.toFixed(2)} ×`,
    limit,
    ratio > atMost ? 'TOO SLOW' : 'ok',
  ]
  return name.padEnd(42) + cells.map((cell) => cell.padStart(12)).join('')
}

const { host, browser, page, close } = await openBarePage('bench/page.ts', openUnwatched)
const prefix = await page.evaluate(() => app.fileAddress('file://'))
const stage: Stage = { host, browser, page, mediaAddress: (uri) => prefix + uri.slice('file://'.length) }
console.log(
  ''.padEnd(42) +
    ['measured', 'yardstick', 'ratio', 'at most', ''].map((title) => title.padStart(12)).join(''),
)
for (const name of chosen) for await (const one of (await areas[name]!())(stage)) console.log(line(one))
await close()
