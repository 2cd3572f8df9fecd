import { execFileSync } from 'node:child_process'
import { setTimeout as wait } from 'node:timers/promises'
import type { Area } from './measure.ts'

/** Measures the memory of the host that did all the previous work. */
export const memory: Area = async function* ({ host }) {
  await wait(30_000)
  const measured = Number(execFileSync('ps', ['-o', 'rss=', '-p', String(host.pid)])) / 1024
  yield { name: "the host's memory after half a minute", measured, atMost: 300, unit: 'MB' }
}
