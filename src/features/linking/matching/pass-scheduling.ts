import { union } from 'es-toolkit/array'
import { createCoalescedRunner } from '#app/core/idle.ts'
import { diagnosticLogging, logger } from '#app/core/logging/logger.ts'
import { reportableError } from '#app/core/reporting/reportable-error.ts'
import { getPreferences, updatePreference } from '#app/database/preferences.ts'
import { appState, onAppState } from '#app/platform/app-state.ts'
import { BOOK_LINK_MATCHER_VERSION, passIsCurrent, readLinkInputStamp } from './input-stamp.ts'
import type { AutoLinkPassResult } from './link-pass.ts'

/** The result is null when linking is off or the pass failed. */
type Outcome = Promise<AutoLinkPassResult | null>

const requestWindowMs = 1500
const matcherChangeDelayMs = 8000

async function runAutoLinkPassNow(force: boolean): Outcome {
  try {
    if (!(await getPreferences()).autoLinkBooks) return null
    const stamp = await readLinkInputStamp()
    if (!force && passIsCurrent(stamp, BOOK_LINK_MATCHER_VERSION)) {
      if (diagnosticLogging()) logger.info('[book-links] automatic pass: library unchanged, skipped')
      return { linked: 0, skippedVetoed: 0, pairsConsidered: 0, affectedBookUuids: [] }
    }
    const { linkLibrary } = await import('./link-pass.ts')
    const first = await linkLibrary(stamp)
    if (!first.linked) return first
    // Linked copies count as one, so an ebook and an audiobook can now be the only ones of their title
    const second = await linkLibrary(await readLinkInputStamp())
    return {
      ...second,
      linked: first.linked + second.linked,
      affectedBookUuids: union(first.affectedBookUuids, second.affectedBookUuids),
    }
  } catch (error) {
    logger.error(
      '[book-links] automatic pass failed',
      reportableError('BookLinkPassFailed', error, {
        tags: { 'links.matcher': String(BOOK_LINK_MATCHER_VERSION) },
      }),
    )
    return null
  }
}

let running: Outcome | undefined
/** Runs a pass, or joins the running one. Without `force`, one query finds out that the library is unchanged. */
export const runAutoLinkPass = ({ force = false } = {}): Outcome =>
  (running ??= runAutoLinkPassNow(force).finally(() => {
    running = undefined
  }))

const requestCoalesced = createCoalescedRunner(async () => {
  // A running pass has loaded its books already, and would miss those of the latest sync
  await running
  return runAutoLinkPass()
}, requestWindowMs)

async function requestAutoLinkPassWhenActive(delayMs: number): Outcome {
  if (appState() !== 'active')
    await new Promise<void>((resolve) => {
      const stop = onAppState((state) => {
        if (state !== 'active') return
        stop()
        resolve()
      })
    })
  return requestCoalesced(delayMs)
}

/**
 * Schedules a pass. Requests in quick succession share one. In the background, it waits until the app is active again.
 */
export const requestAutoLinkPass = (): Outcome => requestAutoLinkPassWhenActive(requestWindowMs)

export async function runAutoLinkPassIfMatcherChanged(): Outcome {
  const { autoLinkBooks, bookLinkMatcherVersion } = await getPreferences()
  if (!autoLinkBooks || bookLinkMatcherVersion >= BOOK_LINK_MATCHER_VERSION) return null
  const result = await requestAutoLinkPassWhenActive(matcherChangeDelayMs)
  if (result && !result.incomplete) {
    await updatePreference('bookLinkMatcherVersion', BOOK_LINK_MATCHER_VERSION)
    logger.info(`[book-links] matcher ${BOOK_LINK_MATCHER_VERSION}: pass ran after an update`)
  }
  return result
}
