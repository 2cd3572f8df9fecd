import { skipToken } from '@reduxjs/toolkit/query'
import { useMemo, useState } from 'react'
import { useGetBooksByUuidsQuery } from '#app/features/library/book-endpoints.ts'
import { useListLibraryBookIndexQuery } from '#app/features/library/index-endpoints.ts'
import { countOf } from '#app/lib/format.ts'
import { useAnnouncement } from '#app/ui/announce.ts'
import { GlassCard } from '#app/ui/glass.tsx'
import { Text } from '#app/ui/text.tsx'
import { CoverGrid } from './cover-grid.tsx'

/** Rows are read as the user scrolls, because one letter can match thousands of books. */
const PAGE_SIZE = 90

const NO_MATCH = 'No books match your search.'
const noMatch = (
  <GlassCard tone="raised" className="m-2 gap-1 p-4">
    <Text className="font-medium">{NO_MATCH}</Text>
    <Text variant="muted" className="text-sm">
      Try author names, series, tags, or fewer keywords.
    </Text>
  </GlassCard>
)

export function HomeSearchResultsList({ search }: { search: string }) {
  const { data: index, isError } = useListLibraryBookIndexQuery({ terms: search.split(/\s+/) })
  const [paging, setPaging] = useState({ search, shown: PAGE_SIZE })
  const shown = paging.search === search ? paging.shown : PAGE_SIZE
  const uuids = useMemo(() => index?.slice(0, shown).map(({ uuid }) => uuid) ?? [], [index, shown])
  const { data: rows } = useGetBooksByUuidsQuery(uuids.length ? { uuids } : skipToken)
  const books = useMemo(() => {
    const byUuid = new Map(rows?.map((row) => [row.uuid, row]))
    return uuids.flatMap((uuid) => byUuid.get(uuid) ?? [])
  }, [rows, uuids])
  const count = index?.length ?? 0
  useAnnouncement(index && (count ? countOf(count, 'result') : NO_MATCH))
  return (
    <CoverGrid
      label="Search results"
      books={books}
      header={
        count ? (
          <Text variant="muted" className="px-2 pt-2 text-sm">
            {countOf(count, 'result')}
          </Text>
        ) : undefined
      }
      empty={index?.length === 0 || isError ? noMatch : undefined}
      onEndReached={() =>
        count > shown && books.length === shown && setPaging({ search, shown: shown + PAGE_SIZE })
      }
    />
  )
}
