import { type RawBuilder, type SqlBool, sql } from 'kysely'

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
export const hasPlaceholderTitle = (book: string): RawBuilder<SqlBool> =>
  sql`lower(trim(${sql.ref(`${book}.title`)})) in (${sql.join(PLACEHOLDER_TITLES.map((title) => sql.lit(title)))})`
