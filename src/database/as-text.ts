import { type RawBuilder, sql } from 'kysely'
import { db } from './handles.ts'

/**
 * Returns the same expression as finished SQL. The query builder needs longer for the expressions of a whole book than
 * SQLite for the book, so those that stay the same are built once.
 */
export function asText<T>(expression: RawBuilder<T>): RawBuilder<T> {
  const { sql: text, parameters } = expression.compile(db)
  if (parameters.length) throw new Error(`has parameters: ${text}`)
  return sql.raw(text)
}
