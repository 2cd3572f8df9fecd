import { locatorKey } from '#app/features/positions/opening-rules.ts'
import { isAtEnd } from '#app/features/positions/place-rules.ts'
import type { Locator, TimedLocator } from '#app/lib/publication/locator.ts'
import { voduroDiag } from './diagnostics.ts'

/**
 * Does a place that comes back move the page? What the view reports is stored, and comes back to it as the place to show,
 * possibly after more pages were turned. Each report is numbered by its time, which the stored place keeps: a place with a
 * known number is an echo, and the view stays where it is.
 */
export function createReportTracker(first: Locator) {
  let latestReported = first
  let lastPage: string | undefined
  let jumpedAt: number | undefined
  const known = new Set<number>()
  const isReportedEcho = (number: number | undefined) => number !== undefined && known.has(number)
  let last: { key: string; at?: number; handed: { locator: Locator; locatorIsEcho: boolean } } | undefined

  return {
    latestReported: () => latestReported,
    /** A place that the user asked for is never an echo. */
    noteJump(at: number) {
      jumpedAt = at
      known.delete(at)
    },
    /** Returns whether the view only shows the page to which it was sent, or the same one again. */
    pushReported(report: Locator, at: number, propLocatorOnPage: boolean): boolean {
      const page = locatorKey(report)
      const samePage = page === lastPage
      const initial = propLocatorOnPage || samePage || !lastPage
      voduroDiag('onLocatorChange.classify', { propLocatorOnPage, samePage, initial })
      known.add(at)
      lastPage = page
      latestReported = report
      return initial
    },
    /** The place for the view when the one to show has changed. `stored` is that of the book. */
    resolveNativeLocator(input: Locator, stored?: TimedLocator | null) {
      const [key, at] = [locatorKey(input), stored?.timestamp]
      // The same place again, as when something else about the book has changed
      if (last && last.key === key && last.at === at) return last.handed
      const number = stored?.locator === input ? at : undefined
      // The end of the book is stored once it is reached. Who turns back from there must stay on that page
      const isEnd = isAtEnd(input) && (number === undefined || number !== jumpedAt)
      const locatorIsEcho = isEnd || isReportedEcho(number)
      if (locatorIsEcho)
        voduroDiag('locator.staleEcho', {
          href: input.href,
          progression: input.locations?.progression ?? null,
          shownHref: latestReported.href,
          shownProgression: latestReported.locations?.progression ?? null,
        })
      // It may come again, as a more exact locator
      if (number !== undefined) known.add(number)
      last = { key, at, handed: { locator: locatorIsEcho ? latestReported : input, locatorIsEcho } }
      return last.handed
    },
  }
}
