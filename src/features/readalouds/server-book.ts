import { adoptServerBook } from '#app/services/storyteller/adopt-books.ts'
import { isStorytellerBook, type StorytellerBook } from '#app/services/storyteller/book-record.ts'
import { requestServer } from '#app/services/storyteller/request.ts'
import { patchBookList } from '#app/services/storyteller/server-api.ts'
import { bookPath } from '#app/services/storyteller/urls.ts'
import type { AppDispatch } from '#app/store/types.ts'

/** Reads a book from its server and stores it in the library. Returns null when the server doesn't have it. */
export async function refreshServerBook(
  dispatch: AppDispatch,
  serverUuid: string,
  serverBookUuid: string,
): Promise<StorytellerBook | null> {
  const { data, error } = await requestServer(
    { serverUuid, url: bookPath(serverBookUuid), expects: 'book' },
    dispatch,
  )
  if (error && error.status !== 404) throw new Error(error.error)
  if (!isStorytellerBook(data)) return null
  // The book's page reads the state of an alignment from the cached list
  patchBookList(dispatch, serverUuid, data)
  await adoptServerBook(data, serverUuid, dispatch)
  return data
}

export const hasServerFile = (
  book: StorytellerBook | null | undefined,
  format: 'ebook' | 'audiobook',
): boolean => Boolean(book?.[format] && !book[format].missing)
