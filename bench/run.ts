import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { build, type Rolldown } from 'vite'
import { startHost } from '../test/host-process.ts'
import { ensureChromium, findChromium } from '../tools/chromium.ts'
import { database } from './database.ts'
import { firstPaint } from './first-paint.ts'
import { library } from './library.ts'
import type { Area, Measurement, Stage } from './measure.ts'
import { memory } from './memory.ts'
import { transfers } from './transfers.ts'

// In this order: the last one looks at what the others left
const areas: Record<string, Area> = { database, library, transfers, firstPaint, memory }
const wanted = process.argv.slice(2)
const chosen = wanted.length ? wanted : Object.keys(areas)

/** The app's own modules without the app, on a page that holds nothing else. */
async function openStage() {
  ensureChromium()
  const bare = mkdtempSync(join(tmpdir(), 'lectern-bare-'))
  writeFileSync(join(bare, 'index.html'), '<!doctype html><title>Measurements</title>')
  const host = await startHost({ app: bare })
  const browser = await chromium.launch({
    executablePath: findChromium(),
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
  })
  const page = await browser.newPage()
  page.on('pageerror', (error) => console.error(error))
  await page.goto(host.address)
  const [built] = (await build({
    configFile: false,
    logLevel: 'error',
    build: { write: false, lib: { entry: 'bench/page.ts', formats: ['iife'], name: 'page' } },
  })) as Rolldown.RolldownOutput[]
  await page.evaluate(built!.output[0].code)
  const prefix = await page.evaluate(() => app.fileAddress('file://'))
  const stage: Stage = { host, page, mediaAddress: (uri) => prefix + uri.slice('file://'.length) }
  const close = async () => {
    await browser.close()
    await host.end()
    host.removeData()
    rmSync(bare, { recursive: true })
  }
  return { stage, close }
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

const { stage, close } = await openStage()
console.log(
  ''.padEnd(42) +
    ['measured', 'yardstick', 'ratio', 'at most', ''].map((title) => title.padStart(12)).join(''),
)
for (const name of chosen) for await (const one of areas[name]!(stage)) console.log(line(one))
await close()
