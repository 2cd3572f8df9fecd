/* SQLite has one code for most of its errors. Only their texts tell them apart. */

const says = (text: string) => (error: unknown) => String(error).includes(text)

/** `table` is part of its name; without it, any table counts. */
export const isMissingTable = (error: unknown, table = ''): boolean => says(`no such table: ${table}`)(error)
export const isMissingColumn = says('no such column')
export const isDatabaseLocked = says('database is locked')
/** Returns whether SQLite has rolled back the transaction in which the error occurred. */
export const endsTransaction = (error: unknown): boolean =>
  /disk is full|disk I\/O error|out of memory/.test(String(error))
