import type { Transaction } from 'kysely'
import type { AuthorInfo } from '#app/database/books/creators.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { Database, ServerProvider } from '#app/database/schema.ts'
import type { Server } from '#app/database/servers/servers.ts'
import type { SourceDownloader } from '#app/features/downloads/runners/download-job.ts'
import type { MetadataEditAdapter, Refusal } from '#app/features/metadata/draft.ts'
import type { AccessChecks } from '#app/features/metadata/targets.ts'
import type { ProgressSource } from '#app/features/positions/server-sync/progress-source.ts'
import type { SourceSignIn } from '#app/features/sources/source-sign-in.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { AudiobookManifest } from '#app/lib/publication/manifests.ts'
import type { AppDispatch } from '#app/store/types.ts'

export type SyncOptions = {
  force?: boolean
  /**
   * Set when the server lacks a book where the last sync found it. Known books are then read again too, and the sync
   * resolves when that is done.
   */
  isBookLost?: boolean
  /**
   * For sources that store the book list after reading it: the longest time to wait for that. It is stored in any case.
   */
  reconcileWaitMs?: number
}

/** How long Play waits to hear whether a book whose tracks are known is still on its server. */
export const RECHECK_TIMEOUT_MS = 3000
export type StreamRequest = { server: Server; book: EntryBook; format: 'audiobook' | 'readaloud' }
export type OpenedStream = {
  status: 'ready'
  /** For a readaloud, its publication on the server has been opened as well. */
  manifest: AudiobookManifest
  /** The manifest has just been stored, so the cached book is outdated. */
  updated?: boolean
  /** Returns the address for a reading-order href. Without this function, the href is the address. */
  trackUri?: (href: string) => string
}
export type StreamOpening =
  | OpenedStream
  /** The book can't be streamed and must be downloaded. */
  | { status: 'unavailable' }
  /** Shown as the alert "Couldn't reach the server"; the message is for the log. */
  | { status: 'unreachable'; message: string }
  /** The user must sign in to the server again. */
  | { status: 'signedOut' }
  /** Shown as a banner with this message. */
  | { status: 'failed'; message: string; cause: string }

/** What the user's account says about a server: new addresses or another token, nothing new, or that access has ended. */
export type AccountAnswer = 'renewed' | 'unchanged' | 'withdrawn'

export type NewHighlight = {
  bookUuid: string
  highlightId: string
  color: string
  locator: Locator
  /** The format that is open in the reader. */
  format?: 'ebook' | 'readaloud'
}
export type QueueHighlight = (transaction: Transaction<Database>) => Promise<unknown>
export type HighlightChange = { color?: string; note?: string | null; deleted?: true }
export type UnplacedHighlight = { uuid: string; text: string; note: string | null }
/** Implemented by sources whose servers store highlights. Edits are queued on the device and sent by `sync`. */
export type HighlightSync = {
  /** Returns what queues a new highlight, for the transaction that stores it. Null when the book isn't of this source. */
  prepareNew: (highlight: NewHighlight) => Promise<QueueHighlight | null>
  /** Returns the book's uuid, or null when the server doesn't know the highlight. */
  queueChange: (highlightId: string, change: HighlightChange) => Promise<string | null>
  sync: (bookUuid: string) => Promise<void>
  /** Returns the server's highlights whose text wasn't found in these books. */
  unplaced: (bookUuids: readonly string[]) => Promise<UnplacedHighlight[]>
  /** Tells the user which edits couldn't be sent. Null when there are none. */
  unsent: (bookUuids: readonly string[]) => Promise<string | null>
}

/** Implemented by sources that can change a book's details on their server. */
export type MetadataSource = {
  adapter: (server: Server, book: EntryBook) => Promise<MetadataEditAdapter | Refusal>
  /** Checks whether the account may edit. Needed when the server row doesn't say that. */
  checkAccess?: (server: Server, bookUuid: string, dispatch: AppDispatch) => Promise<AccessChecks>
  /** Asks the server what the account may do, where the library stores that. */
  refreshAccess?: (server: Server, dispatch: AppDispatch) => Promise<unknown>
}

/**
 * What a source supports. Features don't name sources: they load the provider of a server and use what it implements.
 */
export type Provider = {
  /** Reads the server's books into the library and dispatches `sourceSynced`. Rejects when the sync failed. */
  sync: (serverUuid: string, dispatch: AppDispatch, options?: SyncOptions) => Promise<unknown>
  /** Returns false while the source needs a sign-in before it can sync. Without this function it always can. */
  canSync?: () => Promise<boolean>
  /** Starts the indexing of a source that indexes in the background. Called when all sources are refreshed. */
  startIndexing?: (server: Server, dispatch: AppDispatch) => Promise<void>

  /** Checks the forms for adding a server and signing in. Without it, a server is added as typed. */
  signIn?: SourceSignIn
  /** Called once a new server has its address and its default library. */
  afterCreate?: (server: Server) => Promise<void>
  /** Called before the server and its books are deleted. */
  beforeDelete?: (server: Server) => Promise<void>

  /**
   * Returns a valid token, for sources that renew theirs. The token of other sources is stored under `serverTokenKey`.
   */
  accessToken?: (serverUuid: string) => Promise<string>
  /**
   * Asks the user's account for the addresses and the token of a server that doesn't answer or refuses the stored token.
   */
  askAccount?: (serverUuid: string, dispatch: AppDispatch) => Promise<AccountAnswer>

  /** Downloads a book. Without it, the source's books can't be downloaded. */
  download?: SourceDownloader
  /** Reads and writes the reading position on the server. `PROVIDER_FACTS` says that it has one. */
  progress?: ProgressSource
  highlights?: HighlightSync
  metadata?: MetadataSource

  /** Stores the tracks and chapters of an audiobook that isn't downloaded. Returns whether they are new. */
  audioManifest?: (bookUuid: string, force: boolean) => Promise<boolean>
  /**
   * Prepares a format that isn't downloaded for streaming. Called at most once per opening. Without it, the stored
   * manifest is used. A rejection is examined and shown as a playback issue.
   */
  openStream?: (request: StreamRequest, dispatch: AppDispatch) => Promise<StreamOpening>
  /** Reads and stores the episodes of a show that has no manifest yet. */
  podcastManifest?: (server: Server, book: EntryBook) => Promise<AudiobookManifest | null>
  /** Returns a function that converts an episode's href to the address for streaming. */
  episodeAddresses?: (server: Server) => (href: string) => string
  /** Called once a book is queued in the player. Nothing waits for it, and its failure is ignored. */
  afterAudioOpen?: (book: EntryBook, dispatch: AppDispatch) => Promise<void>
  /** Reads a book's title, cover, description and authors again. Returns false when the server doesn't have it. */
  refreshBook?: (server: Server, book: { bookUuid: string; serverBookUuid: string }) => Promise<boolean>
  /** Returns an author's picture and biography. `serverBookKey` is one of their books on that server. */
  authorInfo?: (
    server: Server,
    author: { name: string; serverBookKey: string | null },
  ) => Promise<AuthorInfo | null>
}

/** The code of a source is loaded when it is first needed. Each module exports its `provider`. */
const providers: Record<ServerProvider, () => Promise<{ provider: Provider }>> = {
  storyteller_manual: () => import('./storyteller/provider.ts'),
  audiobookshelf_manual: () => import('./audiobookshelf/provider.ts'),
  bookorbit_manual: () => import('./bookorbit/provider.ts'),
  lectern_cloud: () => import('./lectern-cloud/provider.ts'),
  plex_manual: () => import('./plex/provider.ts'),
  patreon_manual: () => import('./patreon/provider.ts'),
  opds_manual: () => import('./opds/provider.ts'),
}

/** Returns null for the device's own books. */
export async function loadProvider(name: ServerProvider | null | undefined): Promise<Provider | null> {
  const load = name && providers[name]
  return load ? (await load()).provider : null
}
