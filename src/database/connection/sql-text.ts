/** The beginning of a statement on one line. Statements can be long, so only what is needed is looked at. */
export const shortened = (sql: string, length: number): string =>
  sql
    .slice(0, length * 10)
    .replace(/\s+/g, ' ')
    .slice(0, length)

/** Matches a statement that changes tables and not their rows. */
export const changesSchema = (sql: string): boolean => /^\s*(?:create|alter|drop)\b/i.test(sql)
