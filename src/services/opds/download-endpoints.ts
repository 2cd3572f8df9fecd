import { createBook } from '#app/database/books/books.ts'
import { isIdDoubtful } from '#app/database/books/changed-ids.ts'
import { takeFormerBooks } from '#app/database/books/returning-books.ts'
import { db } from '#app/database/handles.ts'
import { atPresentAddress } from '#app/database/servers/moved-addresses.ts'
import { type DownloadTarget, targetKey } from '#app/database/storage/download-budget.ts'
import { networkRefusal } from '#app/features/downloads/download-request.ts'
import { bookDownloadEndpoints } from '#app/features/downloads/endpoints.ts'
import { getDownloadStatus } from '#app/features/downloads/queries.ts'
import { requestAutoLinkPass } from '#app/features/linking/matching/pass-scheduling.ts'
import { randomUUID } from '#app/platform/random.ts'
import { queryWithSqliteRetry } from '#app/store/attempts.ts'
import { type EndpointError, localApi } from '#app/store/local-api.ts'
import type { AppDispatch } from '#app/store/types.ts'

export type OpdsDownload = {
  serverUuid: string
  opdsEntryId: string
  title: string
  author: string | null
  coverUrl: string | null
  acquisitionUrl: string
  format: 'ebook' | 'audiobook'
}

/** The address in the feed that the user sees. Until the download begins, an index run may replace the row's. */
const opdsAcquisitionUrls = new Map<string, string>()
/** Returns the address once. */
export function getOpdsAcquisitionUrl(target: DownloadTarget): string | null {
  const url = opdsAcquisitionUrls.get(targetKey(target)) ?? null
  opdsAcquisitionUrls.delete(targetKey(target))
  return url
}

/**
 * Adds an entry of a catalogue to the library, if it isn't there yet. Returns the book's uuid; a loan that is borrowed
 * again gets its former one. Runs in one transaction, so that two requests for an entry create one book.
 */
async function takeOpdsBook(download: OpdsDownload, dispatch: AppDispatch): Promise<string> {
  const { serverUuid, opdsEntryId, title, author, coverUrl, acquisitionUrl: sourceUrl, format } = download
  // Otherwise a known book would get a second row, without its place, or its file would go to another book's row
  if (await isIdDoubtful(serverUuid, 'opdsEntryId', { id: opdsEntryId, title }))
    await (await import('./indexing/runs.ts')).readOpdsCatalogsAgain(serverUuid, dispatch)
  const former = (await takeFormerBooks(serverUuid, 'opdsEntryId', [opdsEntryId])).get(opdsEntryId)
  return db.transaction().execute(async (transaction) => {
    const known = await transaction
      .selectFrom('book')
      .select('uuid')
      .where('serverUuid', '=', serverUuid)
      .where('opdsEntryId', '=', opdsEntryId)
      .executeTakeFirst()
    const bookUuid = known?.uuid ?? former ?? randomUUID()
    if (!known) {
      const cover = format === 'ebook' ? { ebookCoverUrl: coverUrl } : { audiobookCoverUrl: coverUrl }
      const creators = author ? [{ uuid: randomUUID(), name: author, fileAs: author, role: 'aut' }] : []
      await createBook(
        { uuid: bookUuid, title, serverUuid, opdsEntryId, ...cover },
        { creators },
        transaction,
      )
    }
    // The book may lack the row of this format, and an earlier loan's address is no longer valid
    await transaction
      .insertInto(format as 'ebook')
      .values({ uuid: randomUUID(), bookUuid, sourceUrl })
      .onConflict((conflict) => conflict.column('bookUuid').doUpdateSet({ sourceUrl }))
      .execute()
    return bookUuid
  })
}

export const opdsDownloadEndpoints = localApi.injectEndpoints({
  endpoints: (build) => ({
    downloadOpdsBook: build.mutation<{ bookUuid: string }, OpdsDownload>({
      async queryFn(chosen, { dispatch }) {
        const error = await networkRefusal()
        if (error) return { error }
        const { serverUuid, acquisitionUrl, coverUrl } = chosen
        const download = {
          ...chosen,
          acquisitionUrl: await atPresentAddress(acquisitionUrl, serverUuid),
          coverUrl: coverUrl && (await atPresentAddress(coverUrl, serverUuid)),
        }
        const taken = await queryWithSqliteRetry(() => takeOpdsBook(download, dispatch as AppDispatch))
        if (taken.error) return { error: taken.error }
        void requestAutoLinkPass()
        const request = { bookUuid: taken.data, format: download.format, origin: 'manual' } as const
        opdsAcquisitionUrls.set(targetKey(request), download.acquisitionUrl)
        const { restoreEarlierFiles, setArchiveAside } =
          await import('#app/features/downloads/runners/archive.ts')
        // An entry can offer several editions. The downloaded one stays until the other has arrived
        const isReplaced = (await getDownloadStatus(request)) === 'DOWNLOADED'
        if (isReplaced) await setArchiveAside(request)
        const begun = await (dispatch as AppDispatch)(
          bookDownloadEndpoints.endpoints.downloadBook.initiate(request, { track: false }),
        )
        if (!begun.error) return { data: { bookUuid: taken.data } }
        if (isReplaced) await restoreEarlierFiles(request)
        return { error: begun.error as EndpointError }
      },
    }),
  }),
})

export const { useDownloadOpdsBookMutation } = opdsDownloadEndpoints
