/** Titles that files and sources use when they don't know any. */
export const PLACEHOLDER_TITLES: readonly string[] = [
  '',
  '[unknown album]',
  'unknown album',
  '[unknown]',
  'unknown',
  'untitled',
  '[untitled]',
]
export const isPlaceholderTitle = (title: string | null): boolean =>
  PLACEHOLDER_TITLES.includes((title ?? '').trim().toLowerCase())

/** A copy without a title goes by that of another copy. */
export const entryDisplayTitle = (title: string | null, others: readonly (string | null)[]): string | null =>
  isPlaceholderTitle(title) ? (others.find((other) => !isPlaceholderTitle(other)) ?? title) : title
