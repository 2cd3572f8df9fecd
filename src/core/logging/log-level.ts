/** The most verbose log is for builds that allow it. */
export const normalizeLogLevel = (level: string, allowDebug: boolean): string =>
  level === 'debug' && !allowDebug ? 'info' : level
