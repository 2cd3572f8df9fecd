import type { LibrarySnapshotRow } from '#app/database/shelves/snapshot-rows.ts'

/** The books that the user can choose for a widget. */
export type LibrarySnapshot = { updatedAt: number; books: LibrarySnapshotRow[] }

const bookLimit = 1000

/** Sorts the books by progress, the most advanced first. */
export const buildLibrarySnapshot = (rows: readonly LibrarySnapshotRow[]): LibrarySnapshot => ({
  updatedAt: Date.now(),
  books: rows
    .filter(({ canRead, canListen }) => canRead || canListen)
    .toSorted((a, b) => (b.progress ?? 0) - (a.progress ?? 0))
    .slice(0, bookLimit),
})

/**
 * Returns a text that changes when the snapshot must be written again, which a change of progress alone doesn't
 * require.
 */
export const librarySnapshotSignature = ({ books }: LibrarySnapshot): string =>
  books
    .map(({ uuid, canRead, canListen, title, copies }) =>
      [uuid, (canRead ? 'r' : '') + (canListen ? 'l' : ''), title, copies.join(',')].join(':'),
    )
    .join('|')
