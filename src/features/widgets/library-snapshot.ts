import type { LibrarySnapshotRow } from '#app/database/shelves/snapshot-rows.ts'

/** The books that a widget can be set to. */
export type LibrarySnapshot = { updatedAt: number; books: LibrarySnapshotRow[] }

const bookLimit = 1000

/** Those read furthest come first. */
export const buildLibrarySnapshot = (rows: readonly LibrarySnapshotRow[]): LibrarySnapshot => ({
  updatedAt: Date.now(),
  books: rows
    .filter(({ canRead, canListen }) => canRead || canListen)
    .toSorted((a, b) => (b.progress ?? 0) - (a.progress ?? 0))
    .slice(0, bookLimit),
})

/** Progress alone is no reason to write it anew. */
export const librarySnapshotSignature = ({ books }: LibrarySnapshot): string =>
  books
    .map(({ uuid, canRead, canListen, title, copies }) =>
      [uuid, (canRead ? 'r' : '') + (canListen ? 'l' : ''), title, copies.join(',')].join(':'),
    )
    .join('|')
