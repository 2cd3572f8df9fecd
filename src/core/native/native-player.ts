import { logger } from '#app/core/logging/logger.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { emitNativeEvent, onNativeEvent } from '#app/platform/bridge/native-events.ts'
import { player } from '#app/platform/player.ts'
import { publications } from '#app/platform/storage/publications.ts'
import type { Manifest } from '#host/publications/manifest.ts'
import type { RemoteBook } from '#host/publications/remote.ts'

/** The native side as one module: the player, and the events of player and reader view. */
export const nativePlayer = { addListener: onNativeEvent, ...player }

/** Ends the playback for good: neither Play nor the next start of the app goes on with it. */
export async function endPlayerSession(): Promise<void> {
  await nativePlayer.pause()
  await nativePlayer.unload()
  await nativePlayer.clearPersistedSession()
}

/** What is playing and at which place, in one call. */
export const { getPlaybackSnapshot } = player
export type PlaybackSnapshot = Awaited<ReturnType<typeof getPlaybackSnapshot>>

/**
 * Returns whether Pause was pressed since the player had counted this many pauses. Ask this before playback starts: to
 * find the place can take seconds.
 */
export const isPausedSince = async (pausesBefore: Promise<number>): Promise<boolean> =>
  (await nativePlayer.getPauseCount()) !== (await pausesBefore)

export const {
  getPositions,
  getResource,
  search,
  findQuotations,
  getFragment,
  getNextFragment,
  getPreviousFragment,
  getOverlayAudioStarts,
} = publications

const openTimeoutMs = 45_000
const slowOpenMs = 5000

export class PublicationOpenTimeoutError extends Error {
  override name = 'PublicationOpenTimeoutError'
  readonly bookUuid: string
  constructor(bookUuid: string) {
    super(`Publication open timed out after ${openTimeoutMs}ms`)
    this.bookUuid = bookUuid
  }
}

/** The folder of each open book; null for one that stays on its server. */
const open = new Map<string, string | null>()
const located = new Map<string, Map<string, Locator>>()
/** One for each screen that needs a publication to stay as it is. */
const retained = new Set<{ bookUuid: string; isHidden: boolean }>()
let opensInFlight = 0

async function inFlight<T>(opening: () => Promise<T>): Promise<T> {
  opensInFlight++
  try {
    return await opening()
  } finally {
    opensInFlight--
  }
}

/** Opens the unpacked EPUB in that folder, also when the book is open already: its files may have changed. */
export const openPublication = (bookUuid: string, folder: string): Promise<Manifest> =>
  inFlight(async () => {
    const start = Date.now()
    let timer: ReturnType<typeof setTimeout> | undefined
    const timeout = new Promise<never>((_, reject) => {
      timer = setTimeout(() => {
        logger.warn(`[readium] openPublication TIMED OUT after ${openTimeoutMs}ms`, {
          bookUuid,
          expandedBookUri: folder,
        })
        reject(new PublicationOpenTimeoutError(bookUuid))
      }, openTimeoutMs)
    })
    try {
      const manifest = await Promise.race([publications.openPublication(bookUuid, folder), timeout])
      const took = Date.now() - start
      if (took > slowOpenMs) logger.warn(`[readium] openPublication took ${took}ms`, { bookUuid })
      open.set(bookUuid, folder)
      return manifest
    } finally {
      clearTimeout(timer)
    }
  })

/** Opens a book whose files are on a server. The address of each is `fileBase`, its path and the file's id. */
export const openRemotePublication = (accessToken: string, book: RemoteBook): Promise<Manifest> =>
  inFlight(async () => {
    const manifest = await publications.openRemotePublication(accessToken, book)
    open.set(book.uuid, null)
    return manifest
  })
/** Downloads ahead what the opening will need. */
export const { prepareRemotePublication } = publications

/** With a folder: whether the book is open from that folder, and so in that format. */
export const isPublicationOpen = (bookUuid: string, folder?: string): boolean =>
  folder === undefined ? open.has(bookUuid) : open.get(bookUuid) === folder
export const getPublicationOpensInFlight = (): number => opensInFlight
/** After this, the next opening reads the book's files again. */
export async function closePublication(bookUuid: string): Promise<void> {
  open.delete(bookUuid)
  located.delete(bookUuid)
  emitNativeEvent('publicationClosed', { bookUuid })
}
/** Closes the book if it is open from that folder, whose files have been replaced or deleted. */
export async function closePublicationIn(bookUuid: string, folder: string): Promise<void> {
  if (isPublicationOpen(bookUuid, folder)) await closePublication(bookUuid)
}

/** What waits until a screen shows a publication. */
const awaitingText = new Map<string, PromiseWithResolvers<void>>()

/**
 * For a screen that needs the publication to stay as it is. Returns the function that releases it. `isHidden` is true for
 * a text that is only laid out, not yet read.
 */
export function retainPublication(bookUuid: string, { isHidden = false } = {}): () => void {
  const retention = { bookUuid, isHidden }
  retained.add(retention)
  if (!isHidden) {
    awaitingText.get(bookUuid)?.resolve()
    awaitingText.delete(bookUuid)
  }
  return () => void retained.delete(retention)
}
/** Without a book: whether any is retained. */
export const isPublicationRetained = (bookUuid?: string): boolean =>
  [...retained].some((retention) => bookUuid === undefined || retention.bookUuid === bookUuid)

/** Returns whether the publication is on the screen. */
export const isPublicationShown = (bookUuid: string): boolean =>
  [...retained].some((retention) => retention.bookUuid === bookUuid && !retention.isHidden)

/** Resolves once a screen shows the publication. */
export async function untilPublicationShown(bookUuid: string): Promise<void> {
  if (isPublicationShown(bookUuid)) return
  const waiting = awaitingText.get(bookUuid) ?? Promise.withResolvers<void>()
  awaitingText.set(bookUuid, waiting)
  await waiting.promise
}

/** The place that a link of the book leads to; found once for each book and link. */
export async function locateLink(bookUuid: string, link: { href: string }): Promise<Locator | null> {
  // An answer that arrives after the book was closed is stored in the old map, which is no longer used
  const links = located.get(bookUuid) ?? new Map<string, Locator>()
  located.set(bookUuid, links)
  const locator = links.get(link.href) ?? (await publications.locateLink(bookUuid, link))
  if (locator) links.set(link.href, locator)
  return locator
}

/** The narration as an audiobook; without a folder, that of the publication already open. */
export const buildAudiobookManifest = (bookUuid: string, folder: string | null = null) =>
  publications.buildAudiobookManifest(bookUuid, folder)
