import type { WebSocket } from 'ws'
import { beginLastWork, endLastWork } from '../last-work.ts'
import { pageGone, pageOpened } from '../page-gone.ts'

/** What the page reads from its closed socket. */
export const takenOver = 4001

type Page = { visit: number; tab: string; socket?: WebSocket }
let current: Page | undefined
let lastVisit = 0
let leaving = Promise.resolve()

function leave(page: Page) {
  if (current !== page) return
  current = undefined
  page.socket?.close(takenOver)
  leaving = leaving.then(pageGone)
  beginLastWork()
}

let expectedUntil = 0
/** A browser is on its way with a new page: nobody needs to open another one. */
export const expectPage = () => void (expectedUntil = Date.now() + 20_000)
export const pageIsExpected = () => Date.now() < expectedUntil
export const pageIsOpen = () => current?.socket !== undefined

/**
 * One page at a time: two would be two apps on one database. A tab that reloads replaces itself; another one must
 * ask to take over. Gives the number of the visit once nothing is left of the page before, or null.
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

/** Joins a socket to its visit. False when another page has taken over since. */
export function joinPage(visit: number, socket: WebSocket): boolean {
  const page = current
  if (page?.visit !== visit || page.socket) return false
  page.socket = socket
  expectedUntil = 0
  socket.on('close', () => leave(page))
  pageOpened()
  return true
}

export async function closePage() {
  if (current) leave(current)
  await leaving
  await endLastWork()
}
