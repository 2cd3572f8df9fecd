import { type Browser, startBrowser } from './browser.ts'

/** The browser takes some 400 MB, and a second and a half to start again. */
const IDLE_MS = 15_000

const shared = {
  browser: null as Promise<Browser> | null,
  /** Only one process can use a profile at a time. */
  previousEnded: Promise.resolve(),
  users: 0,
  idleTimer: undefined as NodeJS.Timeout | undefined,
}

function start(): Promise<Browser> {
  const starting = shared.previousEnded.then(startBrowser)
  const forget = () => {
    if (shared.browser === starting) shared.browser = null
  }
  void starting.then(({ exited }) => exited).then(forget, forget)
  return starting
}

export function endBrowser(): Promise<void> {
  const { browser } = shared
  shared.browser = null
  if (browser) shared.previousEnded = browser.then(({ end }) => end()).catch(() => {})
  return shared.previousEnded
}

/** Starts the browser if need be, and keeps it running until `work` has settled. */
export async function withBrowser<Result>(work: (browser: Browser) => Promise<Result>): Promise<Result> {
  clearTimeout(shared.idleTimer)
  shared.users++
  try {
    return await work(await (shared.browser ??= start()))
  } finally {
    if (!--shared.users) shared.idleTimer = setTimeout(() => void endBrowser(), IDLE_MS).unref()
  }
}
