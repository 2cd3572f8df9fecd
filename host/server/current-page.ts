import type { WebSocket } from 'ws'
import { TAKEN_OVER_CODE } from '#app/platform/bridge/wire.ts'
import { beginLastWork, endLastWork } from '../last-work.ts'
import { pageGone, pageOpened } from '../page-gone.ts'
import { type Channel, openChannel } from './calls.ts'

type Page = {
  visit: number
  tab: string
  /** Missing until the page connects. */
  channel?: Channel
  /** Missing also while its connection is cut. */
  socket?: WebSocket
  /** Runs while its connection is cut. */
  awaited?: NodeJS.Timeout
}
/** How long a page may take to return, in seconds. Later it must load again. */
const longestAway = 20
/** The code with which browsers close the socket of a page that is closed. */
const PAGE_CLOSED_CODE = 1001
let current: Page | undefined
/** Unique also among those of former runs, whose pages may return. */
let lastVisit = Date.now()
let leaving = Promise.resolve()

function leave(page: Page) {
  if (current !== page) return
  current = undefined
  clearInterval(page.awaited)
  page.channel?.close()
  page.socket?.close(TAKEN_OVER_CODE)
  leaving = leaving.then(pageGone)
  beginLastWork()
}

let expectedUntil = 0
/** Notes that a browser is opening a page, so that no other one is opened. */
export const expectPage = () => void (expectedUntil = Date.now() + 20_000)
export const pageIsExpected = () => Date.now() < expectedUntil
/** Whether a page is open, besides that of this visit. */
export const pageIsOpen = (besides?: number) => current?.socket !== undefined && current.visit !== besides

/**
 * Lets a page in: only one at a time, as two apps must not use one database. A tab that reloads replaces itself;
 * another one must ask to take over. Resolves to the number of the visit once the earlier page has gone, or to null.
 */
export async function enter(tab: string, takeOver: boolean): Promise<number | null> {
  if (current?.socket && current.tab !== tab && !takeOver) return null
  if (current) leave(current)
  const page = { visit: ++lastVisit, tab }
  current = page
  await leaving
  await endLastWork()
  return page.visit
}

/** Browsers also cut the connections of pages that stay open, as when the computer sleeps. */
function awaitReturn(page: Page) {
  let seconds = 0
  // Counted, because a clock goes on while the computer sleeps
  page.awaited = setInterval(() => ++seconds >= longestAway && leave(page), 1000).unref()
}
function connect(page: Page, socket: WebSocket) {
  clearInterval(page.awaited)
  page.socket?.terminate()
  page.socket = socket
  socket.on('close', (code) => {
    if (page.socket !== socket) return
    page.socket = undefined
    if (code === PAGE_CLOSED_CODE) leave(page)
    else if (page === current) awaitReturn(page)
  })
}

/** Connects a socket with its visit. Returns false when another page has taken over since. */
export function joinPage(visit: number, socket: WebSocket): boolean {
  const page = current
  if (page?.visit !== visit || page.channel) return false
  page.channel = openChannel()
  page.channel.connect(socket)
  connect(page, socket)
  expectedUntil = 0
  pageOpened()
  return true
}
/** Connects a page again. Returns its channel, or nothing when it has been given up since. */
export function rejoinPage(visit: number, socket: WebSocket): Channel | undefined {
  if (current?.visit !== visit || !current.channel) return undefined
  connect(current, socket)
  return current.channel
}

export async function closePage() {
  if (current) leave(current)
  await leaving
  await endLastWork()
}
