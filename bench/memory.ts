import { readFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import type { Area } from './measure.ts'

/** Of the host that did all the work before. */
export const memory: Area = async function* ({ host }) {
  await wait(30_000)
  const status = readFileSync(`/proc/${host.pid}/status`, 'utf8')
  const measured = Number(/VmRSS:\s+(\d+)/.exec(status)![1]) / 1024
  yield { name: "the host's memory after half a minute", measured, atMost: 300, unit: 'MB' }
}
