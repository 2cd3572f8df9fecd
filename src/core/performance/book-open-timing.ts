/*
 * Measures how long a book takes to open, from the tap to the first page, the first audio or the
 * player's surface, and queues the result as spans. A tap sets `pending`, which ends when the
 * event it waits for arrives. Apart from that, named steps of the opening are gathered and sent
 * together when the 'queued' step comes in. Both paths share one state object from
 * `reporterScoped`, and the last tap stays in it so that the steps can be matched with what the
 * user did.
 */
import { currentScreen, queueSpan, reporterScoped } from './reporter.ts'

const BOOK_OPEN_TIMEOUT_MS = 60_000
/**
 * The steps carry their own start time, so they are tied to a tap by nearness: a start 3 s from
 * the tap matches, one 12 s away is reported with 'unknown' entry and format.
 */
const TAP_MATCH_MS = 10_000

const openStepMeasurements: Record<string, string> = {
  'bookOpen step: ready to generate tracks': 'open_step_ready',
  'bookOpen step: tracks generated': 'open_step_tracks',
  'bookOpen step: positions fetched': 'open_step_positions',
  'bookOpen step: clip resolved': 'open_step_clip',
  'bookOpen step: queued': 'open_step_queued',
}
const playerStepMeasurements: Record<string, string> = {
  'media surface: first layout on screen': 'player_surface',
  'media route: book resolved, first real render': 'player_book_resolved',
  'bookOpen listener: done': 'player_listener_done',
}

type Tap = { at: number; entry: 'read' | 'listen'; format: string }
type End = 'page' | 'audio' | 'surface'
type BookOpen = {
  lastTap?: Tap
  /**
   * `endsOn` is the one event that completes this open; `surfaceAt` is an absolute time, turned
   * into a duration when the span is built.
   */
  pending?: Tap & { endsOn: End; surfaceAt?: number }
  steps?: { startAt: number; measurements: Record<string, number> }
  playerSteps: Record<string, number>
}
const bookOpen = reporterScoped<BookOpen>(() => ({ playerSteps: {} }))
/**
 * Also rejects negative durations, which appear when the clock is set back between two readings.
 */
const isPlausible = (ms: number) => ms >= 0 && ms <= BOOK_OPEN_TIMEOUT_MS

export function startOpenSteps(startAt: number): void {
  bookOpen().steps = { startAt, measurements: {} }
}
export function startPlayerSteps(): void {
  bookOpen().playerSteps = {}
}

export function notePlayerStep(step: string, ms: number): void {
  const name = playerStepMeasurements[step]
  // The first value of each step is kept; repeats, such as a second layout, don't overwrite it.
  if (name) bookOpen().playerSteps[name] ??= ms
}

export function noteOpenStep(step: string, ms: number): void {
  const name = openStepMeasurements[step]
  const { steps, lastTap, playerSteps } = bookOpen()
  // Steps without an entry in the table, or that arrive while no run is being gathered, are
  // dropped.
  if (!name || !steps) return
  steps.measurements[name] ??= ms
  if (name !== 'open_step_queued') return
  // Cleared before the plausibility check, so a run ends here whether or not it is reported, and
  // later steps are ignored until `startOpenSteps` is called again.
  bookOpen().steps = undefined
  if (!isPlausible(ms)) return
  const tap = lastTap && Math.abs(steps.startAt - lastTap.at) <= TAP_MATCH_MS ? lastTap : undefined
  queueSpan(
    {
      name: 'book.open.steps',
      op: 'ui.load.book.steps',
      startMs: steps.startAt,
      endMs: steps.startAt + ms,
      attributes: {
        entry: tap?.entry ?? 'unknown',
        format: tap?.format ?? 'unknown',
        screen: currentScreen(),
      },
      measurements: { ...steps.measurements, ...playerSteps },
    },
    1,
  )
  // The player steps have been sent, so they must not be counted in the next open as well.
  startPlayerSteps()
}

type TapOptions = Omit<Tap, 'at'> & { autoPlay?: boolean; now?: number }

/** Starts timing an open. An earlier one that has not ended is discarded. */
export function bookOpenTapped({ entry, format, autoPlay = false, now = Date.now() }: TapOptions): void {
  // An audiobook opened without autoplay has no page and no sound to wait for, so its surface ends
  // the open. For example, 'listen' with format 'readaloud' ends on 'page', or on 'audio' with
  // `autoPlay`.
  const silentEnd = format === 'audiobook' ? 'surface' : 'page'
  const endsOn = entry === 'read' ? 'page' : autoPlay ? 'audio' : silentEnd
  const tap = { at: now, entry, format }
  bookOpen().lastTap = tap
  bookOpen().pending = { ...tap, endsOn }
}

function finish(end: End, now: number): void {
  const { pending } = bookOpen()
  // An event that this open doesn't wait for leaves it pending; with no open pending, nothing
  // happens.
  if (pending?.endsOn !== end) return
  bookOpen().pending = undefined
  const { at, entry, format, surfaceAt } = pending
  if (!isPlausible(now - at)) return
  queueSpan(
    {
      name: 'book.open',
      op: 'ui.load.book',
      startMs: at,
      endMs: now,
      attributes: { entry, format, ended_on: end, screen: currentScreen() },
      measurements: {
        book_open: now - at,
        ...(surfaceAt !== undefined && { book_open_surface: surfaceAt - at }),
      },
    },
    1,
  )
}

export const bookOpenFirstPage = (now = Date.now()): void => finish('page', now)
export const bookOpenFirstAudio = (now = Date.now()): void => finish('audio', now)
export function bookOpenSurfaceReady(now = Date.now()): void {
  // Must come first: if the surface ends the open, `pending` is gone afterwards. If the open waits
  // for a page or audio, the time is kept as an intermediate mark and goes out as
  // `book_open_surface`.
  finish('surface', now)
  const { pending } = bookOpen()
  if (pending) pending.surfaceAt ??= now
}
