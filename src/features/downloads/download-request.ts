import { canDownloadNow } from '#app/core/network-policy.ts'
import { logger } from '#app/core/logging/logger.ts'
import { db } from '#app/database/handles.ts'
import { type BookRow, bookQuery } from '#app/database/books/book-query.ts'
import { createBook } from '#app/database/books/books.ts'
import {
  getFormatSizes,
  limitRefusesDownload,
  loadBudgetState,
  targetKey,
} from '#app/database/storage/download-budget.ts'
import { addBookToDownloadQueue } from '#app/database/storage/download-rows.ts'
import { downloadSourceIsOn, getDownloadSources } from '#app/database/storage/download-sources.ts'
import { getPreferences } from '#app/database/preferences.ts'
import type { BookFormat, DownloadOrigin } from '#app/database/schema.ts'
import { getBookSourceUrl } from '#app/database/servers/servers.ts'
import { randomUUID } from '#app/platform/random.ts'
import { handoffKey, opdsAcquisitionUrls } from './download-handoffs.ts'
import type { EndpointError } from '#app/store/local-api.ts'

/* Whether a format of a book may be downloaded now, and who fetches it. */

export type DownloadRequest = {
  bookUuid: string
  format: BookFormat
  /** Only goes on with what was asked for before: nothing is counted anew, and no alert comes. */
  silentPolicyBlock?: boolean
  origin?: DownloadOrigin
  /** The reader waits to open it: it starts at once. */
  forOpen?: boolean
}

/** Null when the connection may be used. */
export async function networkRefusal(): Promise<EndpointError | null> {
  const { allowed, reason } = canDownloadNow((await getPreferences()).network)
  return allowed ? null : { error: reason ?? 'Download is currently blocked.' }
}

/** Null when nothing is against it. */
export async function downloadRefusal(
  { silentPolicyBlock, origin, ...target }: DownloadRequest,
  openBookUuid: string | null,
): Promise<EndpointError | null> {
  const offline = await networkRefusal()
  if (offline) return offline

  const { podcasts, downloadLimit } = await getPreferences()
  const source = (await getDownloadSources([target.bookUuid])).get(target.bookUuid)
  if (source && !downloadSourceIsOn(source, { podcastsOn: podcasts.enabled })) {
    const error =
      source.isPodcast && !podcasts.enabled
        ? 'Podcasts are turned off in Settings.'
        : "This book's server is turned off."
    return { error, code: 'SOURCE_OFF' }
  }

  const limitBytes = downloadLimit.bytes
  if (silentPolicyBlock || origin === 'auto' || limitBytes === null) return null
  const [budget, sizes] = await Promise.all([
    loadBudgetState(openBookUuid),
    getFormatSizes([target.bookUuid]),
  ])
  const targetBytes = sizes.get(targetKey(target)) ?? null
  return limitRefusesDownload({ limitBytes, ...budget, target, targetBytes })
    ? { error: 'Your download limit is full.', code: 'DOWNLOAD_LIMIT_FULL' }
    : null
}

export type OpdsDownload = {
  serverUuid: string
  opdsEntryId: string
  title: string
  author: string | null
  coverUrl: string | null
  acquisitionUrl: string
  format: 'ebook' | 'audiobook'
  jumpQueue?: boolean
}
export type AbsDownload = Omit<OpdsDownload, 'acquisitionUrl' | 'opdsEntryId' | 'jumpQueue'> & {
  absItemId: string
}
/** What is to be done for a download, by whoever can fetch from there. */
type Fetching =
  | { by: 'queue' | 'serials' }
  | { by: 'opds'; download: OpdsDownload }
  | { by: 'plex' }
  | { by: 'audiobookshelf'; download: AbsDownload }

const noUrl = { error: 'No download URL found for this book.' }
const noItem = { error: 'This Audiobookshelf book is missing its item id. Sync the server and try again.' }

/** Says who fetches it, or why nobody can. */
export async function fetchingOf({
  bookUuid,
  format,
  forOpen,
}: DownloadRequest): Promise<Fetching | EndpointError> {
  const book: BookRow | undefined = await bookQuery({ light: true, reader: 'downloadBook' })
    .where('book.uuid', '=', bookUuid)
    .executeTakeFirst()
  const { serverUuid = null, serverProvider: provider = null } = book ?? {}
  if (provider === 'patreon_manual')
    return format === 'ebook' ? { by: 'serials' } : { error: 'Patreon books are text only.' }
  if (format === 'audiobook')
    logger.warn(`[downloadBook] audiobook ${bookUuid} serverUuid=${serverUuid ?? 'none'}`)
  if (!book || !serverUuid) return { by: 'queue' }

  const about = { serverUuid, title: book.title, author: book.authors[0]?.name ?? null }
  if (provider === 'opds_manual') {
    // a catalogue's readaloud is an ebook
    const heard = format === 'audiobook'
    const acquisitionUrl = await getBookSourceUrl(bookUuid, heard ? 'audiobook' : 'ebook')
    if (!acquisitionUrl || !book.opdsEntryId) return noUrl
    return {
      by: 'opds',
      download: {
        ...about,
        opdsEntryId: book.opdsEntryId,
        coverUrl: heard ? book.audiobookCoverUrl : book.ebookCoverUrl,
        acquisitionUrl,
        format: heard ? 'audiobook' : 'ebook',
        jumpQueue: forOpen,
      },
    }
  }
  if (format === 'audiobook' && provider === 'plex_manual') return { by: 'plex' }
  if (format === 'audiobook' && provider === 'audiobookshelf_manual') {
    if (!book.opdsEntryId) {
      logger.warn(
        `[downloadBook] ABS book ${bookUuid} has no opdsEntryId; cannot route to the ABS downloader`,
      )
      return noItem
    }
    const coverUrl = book.audiobookCoverUrl
    return { by: 'audiobookshelf', download: { ...about, absItemId: book.opdsEntryId, coverUrl, format } }
  }
  return { by: 'queue' }
}

/**
 * Takes an entry of a catalogue into the library, if it isn't there yet. Gives the book's uuid. As one transaction, so
 * that an entry that is asked for twice is still one book.
 */
const takeOpdsBook = (download: OpdsDownload): Promise<string> =>
  db.transaction().execute(async (transaction) => {
    const { serverUuid, opdsEntryId, title, author, coverUrl, acquisitionUrl: sourceUrl, format } = download
    const known = await transaction
      .selectFrom('book')
      .select('uuid')
      .where('serverUuid', '=', serverUuid)
      .where('opdsEntryId', '=', opdsEntryId)
      .executeTakeFirst()
    const bookUuid = known?.uuid ?? randomUUID()
    if (!known) {
      const cover = format === 'ebook' ? { ebookCoverUrl: coverUrl } : { audiobookCoverUrl: coverUrl }
      const creators = author ? [{ uuid: randomUUID(), name: author, fileAs: author, role: 'aut' }] : []
      await createBook(
        { uuid: bookUuid, title, serverUuid, opdsEntryId, ...cover },
        { creators },
        transaction,
      )
    }
    // a book that came as the one format may lack the other's row
    await transaction
      .insertInto(format as 'ebook')
      .values({ uuid: randomUUID(), bookUuid, sourceUrl })
      .onConflict((conflict) =>
        conflict
          .column('bookUuid')
          .doUpdateSet({ sourceUrl })
          .where((is) =>
            is.or([
              is(`${format}.sourceUrl` as 'ebook.sourceUrl', 'is', null),
              is(`${format}.sourceUrl` as 'ebook.sourceUrl', '=', ''),
            ]),
          ),
      )
      .execute()
    return bookUuid
  })

/** Gives the uuid of the entry's book. */
export async function queueOpdsBook(download: OpdsDownload): Promise<string> {
  const { acquisitionUrl, format, jumpQueue } = download
  const bookUuid = await takeOpdsBook(download)
  opdsAcquisitionUrls.set(handoffKey(bookUuid, format), acquisitionUrl)
  await addBookToDownloadQueue(bookUuid, format, { jumpQueue })
  return bookUuid
}
