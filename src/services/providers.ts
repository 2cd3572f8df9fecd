import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { AudiobookManifest } from '#app/lib/publication/manifests.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { AuthorInfo } from '#app/database/books/creators.ts'
import type { Server } from '#app/database/servers/servers.ts'
import type { ServerProvider } from '#app/database/schema.ts'
import type { SourceDownloader } from '#app/features/downloads/runners/download-job.ts'
import type { MetadataEditAdapter, Refusal } from '#app/features/metadata/draft.ts'
import type { AccessChecks } from '#app/features/metadata/targets.ts'
import type { ProgressSource } from '#app/features/positions/server-sync/progress-source.ts'
import type { SourceSignIn } from '#app/features/sources/source-sign-in.ts'
import type { AppDispatch } from '#app/store/types.ts'

export type SyncOptions = {
  force?: boolean
  /** The longest wait until a fetched book list is stored, for sources that store it afterwards. It is stored in any case. */
  reconcileWaitMs?: number
}

export type StreamRequest = { server: Server; book: EntryBook; format: 'audiobook' | 'readaloud' }
export type OpenedStream = {
  status: 'ready'
  /** For a readaloud, its remote publication is open as well. */
  manifest: AudiobookManifest
  /** The manifest was written to the book's row just now, so the cached book is stale. */
  updated?: boolean
  /** The address of a reading-order href. Without it the href is the address. */
  trackUri?: (href: string) => string
}
export type StreamOpening =
  | OpenedStream
  /** The server has nothing to stream for this book: it must be downloaded. */
  | { status: 'unavailable' }
  /** Shown as the alert "Couldn't reach the server"; the message is for the log. */
  | { status: 'unreachable'; message: string }
  /** Shown as a banner with this message. */
  | { status: 'failed'; message: string; cause: string }

export type NewHighlight = {
  bookUuid: string
  highlightId: string
  color: string
  locator: Locator
  /** The format that is open in the reader. */
  format?: 'ebook' | 'readaloud'
}
export type HighlightChange = { color?: string; note?: string | null; deleted?: true }
export type UnplacedHighlight = { uuid: string; text: string; note: string | null }
/** For a source whose servers keep highlights. Edits are queued on the device and sent by `sync`. */
export type HighlightSync = {
  /** Returns false when the book isn't of this source. */
  queueNew: (highlight: NewHighlight) => Promise<boolean>
  /** Returns the book's uuid, or null when the server doesn't know of the highlight. */
  queueChange: (highlightId: string, change: HighlightChange) => Promise<string | null>
  sync: (bookUuid: string) => Promise<void>
  /** The server's highlights whose place wasn't found in these books. */
  unplaced: (bookUuids: readonly string[]) => Promise<UnplacedHighlight[]>
}

/** For a source on whose servers a book's details can be edited. */
export type MetadataSource = {
  adapter: (server: Server, book: EntryBook) => Promise<MetadataEditAdapter | Refusal>
  /** For a source whose server row doesn't tell whether the account may edit. */
  checkAccess?: (server: Server, bookUuid: string, dispatch: AppDispatch) => Promise<AccessChecks>
}

/** What the app can ask of a source. Features name no source: they load its provider and use what it has. */
export type Provider = {
  /** Reads the server's books into the library and dispatches `sourceSynced`. Rejects when the sync failed. */
  sync: (serverUuid: string, dispatch: AppDispatch, options?: SyncOptions) => Promise<unknown>
  /** False while the source can't sync for want of a sign-in. Without it a source always can. */
  canSync?: () => Promise<boolean>
  /** Starts what a refresh of all sources does for a source that indexes in the background. */
  startIndexing?: (server: Server, dispatch: AppDispatch) => Promise<void>
  /** Reads the whole library again, whatever earlier syncs remembered. */
  reindex?: (server: Server, dispatch: AppDispatch) => Promise<unknown>

  /** For the add-server and sign-in forms. Without it a server is added as it was typed. */
  signIn?: SourceSignIn
  /** Runs once a new server has its address and its default library. */
  afterCreate?: (server: Server) => Promise<void>
  /** Runs while the server and its books are still there. */
  beforeDelete?: (server: Server) => Promise<void>

  /** A token that can be used now, for sources that renew theirs. The others keep theirs under `serverTokenKey`. */
  accessToken?: (serverUuid: string) => Promise<string>
  /** Whether an error of this source means that the user must sign in again. */
  needsSignIn?: (error: unknown) => boolean

  /** Fetches a format of one of its books. Without it they can't be downloaded. */
  download?: SourceDownloader
  /** Reads and writes the server's reading place. Its label goes into `PROGRESS_SYNC_LABELS`. */
  progress?: ProgressSource
  highlights?: HighlightSync
  metadata?: MetadataSource

  /** Stores the tracks and chapters of an audiobook that isn't downloaded, and invalidates the book. Never rejects. */
  audioManifest?: (
    bookUuid: string,
    dispatch: AppDispatch,
    options?: { force?: boolean },
  ) => Promise<{ updated: boolean }>
  /**
   * Makes a format that isn't downloaded playable; called at most once for each open. Without it the stored manifest
   * is played as it is. A rejection is diagnosed and shown as a playback issue.
   */
  openStream?: (request: StreamRequest, dispatch: AppDispatch) => Promise<StreamOpening>
  /** Fetches and stores the episode list of a show that has no manifest yet. */
  podcastManifest?: (server: Server, book: EntryBook) => Promise<AudiobookManifest | null>
  /** Returns the function that gives the address from which the player streams an episode. */
  episodeAddresses?: (server: Server) => (href: string) => string
  /** Runs once one of its books is queued in the player. Nothing waits for it, and its failure is ignored. */
  afterAudioOpen?: (book: EntryBook, dispatch: AppDispatch) => Promise<void>
  /** Told why one of its books failed to open. */
  afterOpenFailure?: (error: unknown, server: Server, dispatch: AppDispatch) => void
  /** Reads one book's title, cover, description and authors again. Returns false when the server has none for it. */
  refreshBook?: (server: Server, book: { bookUuid: string; serverBookUuid: string }) => Promise<boolean>
  /** Looks up an author's picture and biography. `serverBookKey` is one of their books on that server. */
  authorInfo?: (
    server: Server,
    author: { name: string; serverBookKey: string | null },
  ) => Promise<AuthorInfo | null>
}

/** A source's code loads when it is first needed. Each module exports its `provider`. */
const providers: Partial<Record<ServerProvider, () => Promise<{ provider: Provider }>>> = {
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
