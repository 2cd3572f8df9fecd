import type { Browser, Page } from 'playwright-core'
import type { Host } from '../test/host-process.ts'

const pause = (ms: number) => new Promise((done) => setTimeout(done, ms))

/** The folder of real models, which can't be part of the project. */
export const MODELS = process.env.LECTERN_MODELS || '../shared/models'

/** What every area gets: a host with an empty data folder, and a bare page with `bench/page.ts`. */
export type Stage = {
  host: Host
  page: Pick<Page, 'evaluate'>
  browser: Browser
  mediaAddress: (uri: string) => string
}

/**
 * `yardstick` is a reference that was measured in the same run: their ratio is similar on every machine, unlike the
 * times.
 */
export type Measurement = { name: string; measured: number; yardstick?: number; atMost: number; unit: string }

/** Yields its measurements one by one. */
export type Area = (stage: Stage) => AsyncGenerator<Measurement>

export const median = (all: number[]) => all.toSorted((a, b) => a - b)[all.length >> 1]!

export async function timed(run: () => unknown): Promise<number> {
  const from = performance.now()
  await run()
  return performance.now() - from
}
export async function medianOf(times: number, run: (time: number) => unknown): Promise<number> {
  const all: number[] = []
  for (let time = 0; time < times; time++) all.push(await timed(() => run(time)))
  return median(all)
}

/** For what takes less than a millisecond: measures a hundred at a time, because the page's clock is too coarse. */
export async function medianOfHundreds(run: (time: number) => unknown): Promise<number> {
  const hundred = async (round: number) => {
    for (let time = 0; time < 100; time++) await run(100 * round + time)
  }
  return (await medianOf(10, hundred)) / 100
}

/**
 * Returns the median time, with a pause before each run as between two calls of a page. Without it, all data would be
 * in the processor's cache.
 */
export async function medianWithPauses(times: number, run: (time: number) => unknown): Promise<number> {
  const all: number[] = []
  for (let time = 0; time < times; time++) {
    await pause(1)
    all.push(await timed(() => run(time)))
  }
  return median(all)
}

/** Measures both in turns, so that a slower machine affects both. The first rounds aren't counted. */
export async function compare(
  name: string,
  atMost: number,
  sides: { measured: () => Promise<number>; yardstick: () => Promise<number> },
  { rounds = 5, warmUp = 1 } = {},
): Promise<Measurement> {
  const measured: number[] = []
  const yardstick: number[] = []
  for (let round = -warmUp; round < rounds; round++) {
    const pair = [await sides.yardstick(), await sides.measured()] as const
    if (round < 0) continue
    yardstick.push(pair[0])
    measured.push(pair[1])
  }
  return { name, atMost, measured: median(measured), yardstick: median(yardstick), unit: 'ms' }
}
