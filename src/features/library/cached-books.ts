import type { Draft } from '@reduxjs/toolkit'
import type { LibraryEntry } from '#app/database/entries/library-entries.ts'
import type { BookFormat, DownloadStatus } from '#app/database/schema.ts'
import { localApi, type TagType } from '#app/store/local-api.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { entryHoldsCopy } from './downloaded-formats.ts'

/*
 * Changes books in the cached query results, where a person would wait for the database to be read again, or where it would
 * be read many times a second.
 */

type Row = Record<string, unknown>
type Path = readonly string[]

const isRow = (value: unknown): value is Row => typeof value === 'object' && value !== null
/** Also for a copy within the record of its entry, and for a row of the downloads list. */
const isBook = (row: Row) =>
  'ebookDownloadStatus' in row ||
  ('uuid' in row && ['sources', 'ebook', 'ebookStatus'].some((key) => key in row))

const knownPaths = new WeakMap<object, Path[]>()
/** Where the books are in a result. Results never change, so each is searched once. */
export function bookPaths(result: unknown): Path[] {
  if (!isRow(result)) return []
  if (isBook(result)) return [[]]
  const known = knownPaths.get(result)
  if (known) return known
  const paths = Object.entries(result).flatMap(([key, value]) =>
    bookPaths(value).map((path) => [key, ...path]),
  )
  knownPaths.set(result, paths)
  return paths
}
const bookAt = (result: unknown, path: Path) =>
  path.reduce((value, key) => (value as Row)[key], result) as Row

/** Returns the function that takes the changes back. */
const patchResults = (
  dispatch: AppDispatch,
  tags: TagType[],
  isMeant: (book: Row) => boolean,
  patch: (book: Row) => void,
): (() => void) =>
  dispatch((_dispatch, getState) => {
    const state = getState()
    const patches = localApi.util
      .selectInvalidatedBy(state, tags)
      .flatMap(({ endpointName, originalArgs, queryCacheKey }) => {
        const result = state.localApi.queries[queryCacheKey]?.data
        // Searched in the plain result: searching a draft would create a proxy for every row
        const paths = bookPaths(result).filter((path) => isMeant(bookAt(result, path)))
        if (!paths.length) return []
        return dispatch(
          localApi.util.updateQueryData(endpointName as never, originalArgs as never, (draft) => {
            for (const path of paths) patch(bookAt(draft, path))
          }),
        )
      })
    return () => {
      for (const each of patches) each.undo()
    }
  })

/** Changes the book and the entries of its linked copies in every list and shelf; for these, `isOwn` is false. */
export const patchListedBooks = (
  dispatch: AppDispatch,
  bookUuid: string,
  patch: (entry: Draft<LibraryEntry>, isOwn: boolean) => void,
): (() => void) =>
  patchResults(
    dispatch,
    ['Library'],
    (book) => entryHoldsCopy(book as LibraryEntry, bookUuid),
    (book) => patch(book as Draft<LibraryEntry>, book['uuid'] === bookUuid),
  )

type DownloadState = { downloadStatus?: DownloadStatus; downloadProgress?: number }

/** The records of a copy within that of an entry: the entry itself and one of its sources. */
const recordsOf = (book: Row, bookUuid: string): Row[] =>
  [book, ...((book['sources'] ?? []) as Row[])].filter((row) => (row['uuid'] ?? row['bookUuid']) === bookUuid)

/** Books, their copies and rows of the downloads list each store the state in their own way. */
export function setDownloadState(
  book: Row,
  bookUuid: string,
  formats: readonly BookFormat[],
  { downloadStatus, downloadProgress }: DownloadState,
): void {
  for (const row of recordsOf(book, bookUuid))
    for (const format of formats) {
      const own = row[format]
      const [holder, name] = isRow(own)
        ? [own, 'download']
        : [row, 'ebookDownloadStatus' in row ? `${format}Download` : format]
      if (typeof holder[`${name}Status`] !== 'string') continue
      if (downloadStatus !== undefined) holder[`${name}Status`] = downloadStatus
      if (downloadProgress !== undefined) holder[`${name}Progress`] = downloadProgress
    }
}

/** Shows the state of a copy's downloads on every screen. Returns the function that takes it back. */
export const showDownloadState = (
  dispatch: AppDispatch,
  bookUuid: string,
  formats: readonly BookFormat[],
  state: DownloadState,
): (() => void) =>
  patchResults(
    dispatch,
    ['Book', 'Library'],
    (book) => recordsOf(book, bookUuid).length > 0,
    (book) => setDownloadState(book, bookUuid, formats, state),
  )
