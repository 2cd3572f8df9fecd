import type { ExpressionBuilder } from 'kysely'

/**
 * The condition that a row has all these keys. Given the object itself, the query builder would leave out a key that is
 * undefined, and so find every row.
 */
export const hasKeys = (keys: object) => (is: ExpressionBuilder<any, any>) =>
  is.and(Object.entries(keys).map(([column, value]) => is(column, '=', value)))
