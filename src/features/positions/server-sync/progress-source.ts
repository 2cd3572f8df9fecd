import type { BookRow } from '#app/database/books/book-query.ts'
import type { Server } from '#app/database/servers/servers.ts'
import type { LastPushed, SyncPlace } from '#app/features/positions/server-sync/server-rules.ts'
import type { Locator } from '#app/lib/publication/locator.ts'

/* What a source implements to sync positions, as `progress` of its provider. */

/** A book of the entry on a server that keeps places. */
export type ServerBook = {
  bookUuid: string
  server: Server
  /** The book's `serverBookUuid`, else its `opdsEntryId`. */
  serverBookUuid: string
  label: string
  lastPushed: LastPushed | null
}
/** The same for a pass, while the user is signed in there. */
export type ServerCopy = ServerBook & {
  /** Its current position when the pass began. */
  current: Locator | null
  /** Read once per pass. Rejects when the book doesn't exist. */
  book: () => Promise<BookRow>
}

/** Used for one pass, so that a write can refer to the result of the read. After a failed read, nothing is written. */
export type ProgressConnection = {
  /** Resolves to null when the server has no position. A portable `locator` is stored for the copy unchanged. */
  read: () => Promise<SyncPlace | null>
  /**
   * Resolves to false when the server refused the position or nothing could be sent. `locator` is a place in the book
   * `bookUuid`, and `there` the same one in this copy, if its chapters are known.
   */
  write: (place: SyncPlace & { bookUuid?: string; there?: Locator }) => Promise<boolean>
  /** Set when the source has its own time limits. For others, each call has 8 seconds. */
  hasOwnTimeLimit?: boolean
  /** Set when the first place that is sent is a page, if the text of the copy is known here. */
  startsInText?: boolean
}

/** Returns null when the user isn't signed in. A rejection has the same meaning. */
export type ProgressSource = (copy: ServerCopy) => Promise<ProgressConnection | null>
