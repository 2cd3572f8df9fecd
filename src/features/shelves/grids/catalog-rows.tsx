import { memo } from 'react'
import { View } from 'react-native'
import { BookCover } from '#app/features/covers/book-cover.tsx'
import { entryCoverBooks, entryFormats } from '#app/features/covers/entry-formats.ts'
import { useGetBooksByUuidsQuery } from '#app/features/library/book-endpoints.ts'
import { coverWidthForHeight } from '#app/ui/covers/cover-metrics.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { GlassCard } from '#app/ui/theme/glass.tsx'
import { FAN_COVER_HEIGHT, FAN_SLOT_WIDTH, fanLayout } from './fan-layout.ts'

const FAN_COVERS = 3
const slotSize = { width: FAN_SLOT_WIDTH, height: FAN_COVER_HEIGHT }

const CoverFan = memo(function CoverFan({ bookUuids }: { bookUuids: readonly string[] }) {
  const uuids = bookUuids.slice(0, FAN_COVERS)
  // Not `data`: a recycled row would show the covers of its previous item
  const { currentData: books = [] } = useGetBooksByUuidsQuery({ uuids }, { skip: !uuids.length })
  const covers = books.map((entry) => {
    const kind = entryFormats(entry).coverKind
    return { key: entry.uuid, kind, book: entryCoverBooks(entry)[kind] }
  })
  const places = fanLayout(
    FAN_SLOT_WIDTH,
    covers.map(({ kind }) => (kind === 'audio' ? FAN_COVER_HEIGHT : coverWidthForHeight(FAN_COVER_HEIGHT))),
  )
  return (
    <View aria-hidden className="me-1" style={slotSize}>
      {covers.map(({ key, kind, book }, at) => (
        <View
          key={key}
          className="bg-secondary absolute inset-y-0 overflow-hidden rounded shadow-sm"
          style={{ ...places[at], zIndex: FAN_COVERS - at }}
        >
          <BookCover book={book} kind={kind} displayWidth={places[at]?.width} />
        </View>
      ))}
    </View>
  )
})

export const CatalogGlassListItem = ({
  title,
  subtitle,
  coverBookUuids,
  onPress,
}: {
  title: string
  subtitle?: string
  coverBookUuids?: readonly string[]
  onPress: () => void
}) => (
  <GlassCard className="overflow-hidden">
    <ListRow
      title={title}
      subtitle={subtitle}
      allowMultilineSubtitle
      leading={coverBookUuids && <CoverFan bookUuids={coverBookUuids} />}
      onPress={() => onPress()}
    />
  </GlassCard>
)

export const CatalogGlassRowSkeleton = () => (
  <GlassCard className="min-h-14 flex-row items-center gap-3 px-4 py-2.5">
    <View className="bg-muted-foreground/20 rounded-lg" style={slotSize} />
    <View className="flex-1 gap-2">
      <View className="bg-muted-foreground/20 h-4 w-1/2 rounded" />
      <View className="bg-muted-foreground/10 h-3 w-1/4 rounded" />
    </View>
  </GlassCard>
)
