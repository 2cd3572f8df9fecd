import { useMemo } from 'react'
import { useListLibraryBookIndexQuery } from '#app/features/library/index-endpoints.ts'
import { BookCells } from '#app/features/shelves/grids/book-grid.tsx'
import { countOf } from '#app/lib/text/format.ts'
import { useAnnouncement } from '#app/ui/accessibility/announce.ts'
import { Text } from '#app/ui/text/text.tsx'
import { GlassCard } from '#app/ui/theme/glass.tsx'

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
  const { data: index, isError } = useListLibraryBookIndexQuery({
    terms: search.split(/\s+/),
    withFirstRows: true,
  })
  const ids = useMemo(() => index?.map(({ uuid }) => uuid) ?? [], [index])
  const count = ids.length > 0 && countOf(ids.length, 'result')
  useAnnouncement(index && (count || NO_MATCH))
  return (
    <BookCells
      label="Search results"
      ids={ids}
      query={search}
      top={
        count && (
          <Text variant="muted" className="text-sm">
            {count}
          </Text>
        )
      }
      empty={(index || isError) && noMatch}
    />
  )
}
