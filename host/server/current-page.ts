import type { WebSocket } from 'ws'
import { TAKEN_OVER_CODE } from '#app/platform/bridge/wire.ts'
import { beginLastWork, endLastWork } from '../last-work.ts'
import { pageGone, pageOpened } from '../page-gone.ts'

type Page = { visit: number; tab: string; socket?: WebSocket }
let current: Page | undefined
let lastVisit = 0
let leaving = Promise.resolve()

function leave(page: Page) {
  if (current !== page) return
  current = undefined
  page.socket?.close(TAKEN_OVER_CODE)
  leaving = leaving.then(pageGone)
  beginLastWork()
}

let expectedUntil = 0
/** Notes that a browser is opening a page, so that no other one is opened. */
export const expectPage = () => void (expectedUntil = Date.now() + 20_000)
export const pageIsExpected = () => Date.now() < expectedUntil
export const pageIsOpen = () => current?.socket !== undefined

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

/** Connects a socket with its visit. Returns false when another page has taken over since. */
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
