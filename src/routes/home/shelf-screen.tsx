import { router, useLocalSearchParams } from 'expo-router'
import { useMemo } from 'react'
import {
  useGetHomeSeriesShelvesQuery,
  useGetHomeShelfSourcesQuery,
} from '#app/features/library/shelf-endpoints.ts'
import { useWindowedBooks } from '#app/features/library/use-windowed-books.ts'
import { getListeningBookUuid } from '#app/features/playback/selectors.ts'
import { BookGrid, useHydratedGridSource } from '#app/features/shelves/grids/book-grid.tsx'
import { shelfBooksFromSources, withPlayingFirst } from '#app/features/shelves/shelf-books.ts'
import { HOME_SHELF_LABELS, type HomeShelfKey, isHomeShelfKey } from '#app/features/shelves/shelf-order.ts'
import { useAppSelector } from '#app/store/hooks.ts'
import { PageMessage } from '#app/ui/page-message.tsx'

const SHELF_PAGE_LIMIT = 51

/** Reads the rows of Next Up as they scroll into view, because it has no limit. */
function NextUpGrid() {
  const uuids = useGetHomeSeriesShelvesQuery().data?.nextUpUuids
  const { booksByUuid, setVisibleRange } = useWindowedBooks(uuids)
  return (
    <BookGrid
      title={HOME_SHELF_LABELS['next-up']}
      heading="large"
      ids={uuids ?? []}
      booksByUuid={booksByUuid}
      onVisibleRangeChange={setVisibleRange}
    />
  )
}

function ShelfGrid({ shelfKey }: { shelfKey: HomeShelfKey }) {
  const { data: sources } = useGetHomeShelfSourcesQuery(SHELF_PAGE_LIMIT)
  const { data: series } = useGetHomeSeriesShelvesQuery(undefined, { skip: shelfKey !== 'your-series' })
  const playingUuid = useAppSelector(getListeningBookUuid)
  const books = useMemo(() => {
    const shelf = shelfBooksFromSources(sources, series)[shelfKey]
    return shelfKey === 'currently-reading' ? withPlayingFirst(shelf, playingUuid) : shelf
  }, [shelfKey, sources, series, playingUuid])
  return <BookGrid title={HOME_SHELF_LABELS[shelfKey]} heading="large" {...useHydratedGridSource(books)} />
}

export function ShelfScreen() {
  const { shelfKey } = useLocalSearchParams<{ shelfKey: string }>()
  if (shelfKey === 'next-up') return <NextUpGrid />
  if (isHomeShelfKey(shelfKey)) return <ShelfGrid shelfKey={shelfKey} />
  return <PageMessage title="Shelf not found" button={{ label: 'Go back', press: () => router.back() }} />
}
