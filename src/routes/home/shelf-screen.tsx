import { skipToken } from '@reduxjs/toolkit/query'
import { camelCase } from 'es-toolkit/string'
import { router, useLocalSearchParams } from 'expo-router'
import { useMemo } from 'react'
import type { Shelf } from '#app/database/shelves/home-shelves.ts'
import { useGetBookQuery } from '#app/features/library/book-endpoints.ts'
import {
  useGetHomeSeriesShelvesQuery,
  useGetHomeShelfUuidsQuery,
} from '#app/features/library/shelf-endpoints.ts'
import { getListeningBookUuid } from '#app/features/playback/selectors.ts'
import { BookGrid } from '#app/features/shelves/grids/book-grid.tsx'
import { HOME_SHELF_LABELS, type HomeShelfKey, isHomeShelfKey } from '#app/features/shelves/shelf-order.ts'
import { useAppSelector } from '#app/store/hooks.ts'
import { PageMessage } from '#app/ui/messages/page-message.tsx'

const NONE: readonly string[] = []

function useShelfUuids(shelfKey: HomeShelfKey): readonly string[] {
  const ofSeries = shelfKey === 'next-up' || shelfKey === 'your-series'
  const { data: series } = useGetHomeSeriesShelvesQuery(undefined, { skip: !ofSeries })
  const { data: uuids = NONE } = useGetHomeShelfUuidsQuery(
    ofSeries ? skipToken : (camelCase(shelfKey) as Shelf),
  )
  const playingUuid = useAppSelector(getListeningBookUuid)
  const { data: playing } = useGetBookQuery(playingUuid ? { uuid: playingUuid } : skipToken)
  const first = shelfKey === 'currently-reading' && playing?.entryUuid
  return useMemo(() => {
    if (shelfKey === 'next-up') return series?.nextUpUuids ?? NONE
    if (shelfKey === 'your-series') return series?.cards.map(({ book }) => book.uuid) ?? NONE
    return first && uuids.includes(first) ? [first, ...uuids.filter((uuid) => uuid !== first)] : uuids
  }, [shelfKey, series, uuids, first])
}

/** Reads the rows of a shelf as they scroll into view, because it has no limit. */
function ShelfGrid({ shelfKey }: { shelfKey: HomeShelfKey }) {
  const uuids = useShelfUuids(shelfKey)
  return <BookGrid title={HOME_SHELF_LABELS[shelfKey]} heading="large" ids={uuids} />
}

export function ShelfScreen() {
  const { shelfKey } = useLocalSearchParams<{ shelfKey: string }>()
  if (isHomeShelfKey(shelfKey)) return <ShelfGrid shelfKey={shelfKey} />
  return <PageMessage title="Shelf not found" button={{ label: 'Go back', press: () => router.back() }} />
}
