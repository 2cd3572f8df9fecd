import { delay } from 'es-toolkit/promise'
import { getPreferences } from '#app/database/preferences.ts'
import { createSerializer } from '#app/lib/async/serialized.ts'
import { CANCELLED } from '#app/lib/errors/failure-code.ts'
import { openWebView, type WebViewOptions } from '#app/platform/web/web-view.ts'
import { sharedValue } from '#app/ui/hooks/shared-value.ts'
import {
  type PageKind,
  pageScript,
  parsePageMessage,
  type RoyalRoadChapterPage,
  type RoyalRoadPageMessage,
  type RoyalRoadStoryPage,
} from './page-script.ts'

const PAGE_GAP_MS = 2000
const PAGE_TIMEOUT_MS = 30_000
export const ROYAL_ROAD_PAGE_ROUTE = '/royal-road-page'

export class RoyalRoadPageError extends Error {
  override name = 'RoyalRoadPageError'
  reason: 'unavailable' | 'timeout' | 'missing' | 'error'
  constructor(message: string, reason: RoyalRoadPageError['reason']) {
    super(message)
    this.reason = reason
  }
}

type RoyalRoadPageRequest = {
  url: string
  kind: PageKind
  onMessage: (message: RoyalRoadPageMessage) => void
  onGiveUp: (error: RoyalRoadPageError) => void
}

/** The page load that waits until the user has passed the site's check. */
const pendingCheck = sharedValue<RoyalRoadPageRequest | null>(null)
export const getRoyalRoadCheck = pendingCheck.read
const setRoyalRoadCheck = (request: RoyalRoadPageRequest | null) => pendingCheck.set(request)
export const useRoyalRoadCheck = pendingCheck.useValue

export const cancelledLoad = () => new RoyalRoadPageError(CANCELLED, 'unavailable')

export const webViewOf = ({ url, kind, onMessage, onGiveUp }: RoyalRoadPageRequest): WebViewOptions => ({
  url,
  script: pageScript(kind),
  onMessage: ({ data }) => onMessage(parsePageMessage(data)),
  onError: ({ description }) => onGiveUp(new RoyalRoadPageError(description, 'error')),
  onClosed: () => onGiveUp(cancelledLoad()),
})

let lastEndedAt = 0
const queue = createSerializer()

export type PageOptions = {
  /**
   * Whether the user may be shown the page in a visible web view when the site wants to check for robots. Otherwise the
   * load fails.
   */
  mayAsk?: boolean
}

/** Loads the page in a hidden web view. */
async function readPage(
  url: string,
  kind: PageKind,
  { mayAsk = true }: PageOptions,
): Promise<RoyalRoadPageMessage> {
  const { promise, resolve, reject } = Promise.withResolvers<RoyalRoadPageMessage>()
  const timer = setTimeout(
    () => reject(new RoyalRoadPageError('Royal Road took too long to answer.', 'timeout')),
    PAGE_TIMEOUT_MS,
  )
  let checkRaised = false
  const request: RoyalRoadPageRequest = {
    url,
    kind,
    onMessage(message) {
      if (message.type !== 'challenge') return resolve(message)
      if (!mayAsk) return reject(cancelledLoad())
      if (checkRaised) return
      checkRaised = true
      clearTimeout(timer)
      setRoyalRoadCheck(request)
      import('expo-router').then(({ router }) => router.push(ROYAL_ROAD_PAGE_ROUTE), reject)
    },
    onGiveUp: reject,
  }
  const hidden = openWebView({ ...webViewOf(request), hidden: true })
  try {
    return await promise
  } finally {
    clearTimeout(timer)
    hidden.close()
    setRoyalRoadCheck(null)
    lastEndedAt = Date.now()
  }
}

/** Loads one page at a time in the whole app, with a pause between two. */
const loadPage = (url: string, kind: PageKind, options: PageOptions = {}) =>
  queue('page', async () => {
    await delay(Math.min(PAGE_GAP_MS, Math.max(0, lastEndedAt + PAGE_GAP_MS - Date.now())))
    if (!(await getPreferences()).showRoyalRoad)
      throw new RoyalRoadPageError("Royal Road reading isn't on. Turn it on in Lectern Labs.", 'unavailable')
    return readPage(url, kind, options)
  })

const failureOf = (message: RoyalRoadPageMessage) =>
  message.type === 'error'
    ? new RoyalRoadPageError(message.message, 'error')
    : new RoyalRoadPageError("Royal Road didn't show this page. It may have been removed.", 'missing')

export async function loadChapterPage(url: string, options?: PageOptions): Promise<RoyalRoadChapterPage> {
  const message = await loadPage(url, 'chapter', options)
  if (message.type !== 'chapter') throw failureOf(message)
  return message.page
}

export async function loadStoryPage(url: string, options?: PageOptions): Promise<RoyalRoadStoryPage> {
  const message = await loadPage(url, 'story', options)
  if (message.type !== 'story') throw failureOf(message)
  return message.page
}
