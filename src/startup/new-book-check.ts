import type { ServerProvider } from '#app/database/schema.ts'

/** What the background's check for new books is made of. Each source and feature puts in its own as it loads. */
export const newBookCheck: {
  /** How each kind of server brings its new books and tells of them. */
  servers: Partial<Record<ServerProvider, (serverUuid: string) => Promise<unknown>>>
  /** Looks for new chapters of what the reader follows, and tells of them by itself. */
  serials?: () => Promise<unknown>
  /** Makes one notification of all that is found until the function that it gives is called. */
  gather?: () => () => Promise<unknown>
} = { servers: {} }
