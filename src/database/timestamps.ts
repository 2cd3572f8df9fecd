/** Parses ISO times and those of the database, which are in UTC without saying so. Returns 0 for anything else. */
export function parseDbTimestamp(text: string | null | undefined): number {
  if (!text) return 0
  return Date.parse(/[TZ]|[+-]\d\d:\d\d$/.test(text) ? text : `${text.replace(' ', 'T')}Z`) || 0
}

/** Returns a time in the database's format, which has whole seconds. */
export const toDbTimestamp = (time: number): string =>
  new Date(time).toISOString().slice(0, 19).replace('T', ' ')
