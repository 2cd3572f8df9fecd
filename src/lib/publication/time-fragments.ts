/* An audio href can name a time within its track: "track.mp3#t=12.5". */

const TIME_MARK = '#t='

export function parseTimeFragmentOrNull(href: string): number | null {
  const seconds = Number.parseFloat(href.split(TIME_MARK)[1] ?? '')
  return Number.isFinite(seconds) ? Math.max(0, seconds) : null
}
export const parseTimeFragment = (href: string): number => parseTimeFragmentOrNull(href) ?? 0
export const stripTimeFragment = (href: string): string => href.split(TIME_MARK)[0] || href
export const splitTimeFragment = (href: string): { baseHref: string; seconds: number } => ({
  baseHref: stripTimeFragment(href),
  seconds: parseTimeFragment(href),
})
export const withTimeFragment = (href: string, seconds: number): string => `${href}${TIME_MARK}${seconds}`
/** To the millisecond, and never before the track's start. */
export const withRoundedTimeFragment = (href: string, seconds: number): string =>
  withTimeFragment(href, Math.round(Math.max(0, seconds) * 1000) / 1000)
