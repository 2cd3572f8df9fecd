import { type RawBuilder, sql } from 'kysely'

/** For `in`: any number of values as one parameter, so that the statement stays the same and is prepared once. */
export const valueList = (values: readonly string[]): RawBuilder<string> =>
  sql`(select value from json_each(${JSON.stringify(values)}))`
