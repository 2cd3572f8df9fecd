import { bookOrdinalLabel } from './labels.ts'

/* Determines how far the user has read in a series: finished books, the current one and the next. */

/** With this much progress, a book counts as started. */
const STARTED_PROGRESS = 0.005

export type SeriesEntryFacts = {
  /** The uuid of the entry. */
  uuid: string
  title: string
  serverUuid?: string | null
  /** Its number in the series, which can be 2.5. */
  position: number | null
  /** 0 to 1. */
  progress: number
  completed: boolean
  lastActivityAt: number | null
}
export type SeriesRunEntry = SeriesEntryFacts & {
  /** Counts from 1, without gaps. */
  order: number
  state: 'finished' | 'reading' | 'unread'
}
export type SeriesRun = {
  entries: SeriesRunEntry[]
  total: number
  finishedCount: number
  current: SeriesRunEntry | null
  next: SeriesRunEntry | null
  /** The book with which to continue: the current one, else the next. */
  leftOff: SeriesRunEntry | null
  lastActivityAt: number | null
  progress: number
  state: 'finished' | 'reading' | 'between' | 'unstarted'
}

type Placed = { position: number | null; title: string }
const titles = new Intl.Collator(undefined, { sensitivity: 'base' })
/** Books without a number come last. */
export const compareSeriesOrder = (a: Placed, b: Placed): number =>
  Number(a.position === null) - Number(b.position === null) ||
  (a.position ?? 0) - (b.position ?? 0) ||
  titles.compare(a.title, b.title)

type Active = { lastActivityAt: number | null }
/** Returns the item with the latest activity, or the first of several. */
const latest = <Item>(items: readonly Item[], of: (item: Item) => Active): Item | null =>
  items.reduce<Item | null>(
    (last, item) => (last && (of(last).lastActivityAt ?? 0) >= (of(item).lastActivityAt ?? 0) ? last : item),
    null,
  )
const latestActivity = (items: readonly Active[]): number | null =>
  items.reduce<number | null>((last, { lastActivityAt: at }) => Math.max(last ?? 0, at ?? 0) || null, null)
const progressOf = (total: number, finished: number, current: SeriesRunEntry | null | undefined): number =>
  total && Math.min(1, (finished + (current?.progress ?? 0)) / total)

const stateOf = ({ completed, progress }: SeriesEntryFacts): SeriesRunEntry['state'] =>
  completed || progress >= 1 ? 'finished' : progress >= STARTED_PROGRESS ? 'reading' : 'unread'

export function buildSeriesRun(facts: readonly SeriesEntryFacts[]): SeriesRun {
  const entries = facts
    .toSorted(compareSeriesOrder)
    .map((entry, at) => ({ ...entry, order: at + 1, state: stateOf(entry) }))
  const finished = entries.filter(({ state }) => state === 'finished')
  const current = latest(
    entries.filter(({ state }) => state === 'reading'),
    (entry) => entry,
  )

  const last = current ?? finished.at(-1)
  const candidates = entries.filter((entry) => entry.state !== 'finished' && entry !== current)
  const following = candidates.filter(({ order }) => order > (last?.order ?? 0))
  // Another copy of the same volume isn't the next one. A user who has read the last books continues with earlier ones
  const first =
    following.find(({ position }) => position !== last?.position) ??
    following[0] ??
    (current ? null : (candidates[0] ?? null))
  // Two people with accounts on one server each have a copy of it
  const copies = candidates.filter((entry) => first && compareSeriesOrder(entry, first) === 0)
  const next = copies.find(({ serverUuid }) => serverUuid === last?.serverUuid) ?? first
  return {
    entries,
    total: entries.length,
    finishedCount: finished.length,
    current,
    next,
    leftOff: current ?? next,
    lastActivityAt: latestActivity(entries),
    progress: progressOf(entries.length, finished.length, current),
    state:
      entries.length > 0 && finished.length === entries.length
        ? 'finished'
        : current
          ? 'reading'
          : finished.length
            ? 'between'
            : 'unstarted',
  }
}

export function runSummaryLine({ total, state, leftOff, finishedCount }: SeriesRun): string {
  if (!total) return 'No books on this device'
  if (state === 'finished') return total === 1 ? 'Finished' : `All ${total} finished`
  // Where earlier books aren't owned, the book's own number is the better known one
  const isCounted = leftOff?.position == null || leftOff.position === leftOff.order
  const place =
    leftOff && (isCounted ? `Book ${leftOff.order} of ${total}` : bookOrdinalLabel(leftOff.position))
  return [place, finishedCount && `${finishedCount} finished`].filter(Boolean).join(' · ')
}

type WithRun = { run: SeriesRun }
const isUnderway = ({ run }: WithRun) =>
  (run.state === 'reading' || run.state === 'between') && run.leftOff !== null

/** Returns the series in progress, the last read first. */
export const seriesInProgress = <Item extends WithRun>(items: readonly Item[]): Item[] =>
  items.filter(isUnderway).toSorted((a, b) => (b.run.lastActivityAt ?? 0) - (a.run.lastActivityAt ?? 0))

export type UniverseRun<Item extends WithRun> = {
  series: readonly Item[]
  total: number
  finishedCount: number
  currentSeries: Item | null
  lastActivityAt: number | null
  progress: number
}
/** Combines the series of a universe. */
export function buildUniverseRun<Item extends WithRun>(series: readonly Item[]): UniverseRun<Item> {
  const runs = series.map(({ run }) => run)
  const total = runs.reduce((sum, run) => sum + run.total, 0)
  const finishedCount = runs.reduce((sum, run) => sum + run.finishedCount, 0)
  const currentSeries = latest(series.filter(isUnderway), ({ run }) => run)
  return {
    series,
    total,
    finishedCount,
    currentSeries,
    lastActivityAt: latestActivity(runs),
    progress: progressOf(total, finishedCount, currentSeries?.run.current),
  }
}
