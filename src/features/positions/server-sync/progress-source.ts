import type { BookRow } from '#app/database/books/book-query.ts'
import type { Server } from '#app/database/servers/servers.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { LastPushed, SyncPlace } from '#app/features/positions/place-rules.ts'

/* What a source gives progress sync, as its provider's `progress`. */

/** A copy of the entry that lives on a server. */
export type ServerCopy = {
  bookUuid: string
  server: Server
  /** The book's `serverBookUuid`, else its `opdsEntryId`. */
  serverBookUuid: string
  label: string
  /** Its live place when the pass began. */
  current: Locator | null
  /** Read once for each pass. Rejects when the book is gone. */
  book: () => Promise<BookRow>
  lastPushed: LastPushed | null
}

/** Lives for one pass, so a write can quote what the read learned. A failed read is followed by no write. */
export type ProgressConnection = {
  /** Null when the server has no place. A portable `locator` of the place is stored for the copy unchanged. */
  read: () => Promise<SyncPlace | null>
  /** False when the server refused the place or nothing could be sent. */
  write: (place: SyncPlace) => Promise<boolean>
  /** The source limits its requests itself; others get 8 seconds for each call. */
  hasOwnTimeLimit?: boolean
}

/** Returns null when the user isn't signed in. A rejection counts like that. */
export type ProgressSource = (copy: ServerCopy) => Promise<ProgressConnection | null>
