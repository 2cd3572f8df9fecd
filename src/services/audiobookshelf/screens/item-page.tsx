import { skipToken } from '@reduxjs/toolkit/query'
import { ActivityIndicator, View } from 'react-native'
import { useGetBookByOpdsEntryIdQuery, useGetBookQuery } from '#app/features/library/book-endpoints.ts'
import { BrowsePage } from '#app/features/shelves/grids/browse-stack.tsx'
import { RemoteCover } from '#app/features/shelves/grids/remote-catalog-item.tsx'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { formatHoursMinutes } from '#app/lib/text/format.ts'
import { htmlToText } from '#app/lib/text/html-to-text.ts'
import { useDownloadAbsBookMutation } from '#app/services/audiobookshelf/browse-endpoints.ts'
import type { AbsAuth } from '#app/services/audiobookshelf/client.ts'
import type { AbsItem } from '#app/services/audiobookshelf/records.ts'
import { absItemCoverUrl, absItemTitle, lacksAudio } from '#app/services/audiobookshelf/remote-books.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { browseCoverUrl } from './browse-lists.tsx'

type Props = { serverUuid: string; item: AbsItem; auth: AbsAuth }

const COVER_SIZE = 240

function DownloadBox({ serverUuid, item, auth }: Props) {
  const { currentData: found } = useGetBookByOpdsEntryIdQuery({ serverUuid, opdsEntryId: item.id })
  const { currentData: book } = useGetBookQuery(found ? { uuid: found.uuid } : skipToken)
  const [downloadAbsBook, { isLoading, error }] = useDownloadAbsBookMutation()
  const status = book?.audiobook?.downloadStatus

  if (status === 'DOWNLOADED')
    return <Text className="font-bold text-green-700 dark:text-green-400">Downloaded</Text>
  if (status === 'DOWNLOADING' || status === 'QUEUED')
    return (
      <View className="flex-row items-center gap-2">
        <ActivityIndicator aria-hidden />
        <Text>{status === 'QUEUED' ? 'Queued...' : 'Downloading...'}</Text>
      </View>
    )
  if (lacksAudio(item)) return <Text variant="muted">This book has no audio.</Text>
  if (item.isMissing) return <Text variant="muted">This book's files are missing on the server.</Text>

  const label = status === 'ERROR' ? 'Retry Download' : 'Download Audiobook'
  const problem = error ? syncErrorMessage(error) : status === 'ERROR' && 'Download Error'
  const download = () =>
    downloadAbsBook({
      serverUuid,
      absItemId: item.id,
      title: absItemTitle(item),
      author: item.media.metadata.authorName ?? '',
      coverUrl: absItemCoverUrl(item, auth.baseUrl),
    })
  return (
    <>
      {problem && (
        <Text role="alert" className="text-destructive text-center">
          {problem}
        </Text>
      )}
      <Button
        size="lg"
        className="w-full"
        accessibilityLabel={label}
        disabled={isLoading}
        onPress={() => void download()}
      >
        {isLoading ? <ActivityIndicator /> : <Text>{label}</Text>}
      </Button>
    </>
  )
}

export function ItemDetailView(props: Props) {
  const { item, auth } = props
  const { metadata, duration } = item.media
  const description = htmlToText(metadata.description)
  return (
    <BrowsePage>
      <View className="items-center gap-1">
        <RemoteCover uri={browseCoverUrl(item, auth)} width={COVER_SIZE} height={COVER_SIZE} radius={12} />
        <Text role="heading" aria-level={2} className="mt-4 text-center text-2xl font-bold">
          {absItemTitle(item)}
        </Text>
        {!!metadata.authorName && (
          <Text variant="muted" className="text-center text-base">
            {metadata.authorName}
          </Text>
        )}
        {!lacksAudio(item) && <Text variant="muted">{formatHoursMinutes(duration ?? 0)}</Text>}
      </View>
      <View aria-live="polite" className="my-5 min-h-12 items-center justify-center gap-3">
        <DownloadBox {...props} />
      </View>
      {!!description && (
        <View className="gap-2">
          <Text role="heading" aria-level={3} className="text-lg font-semibold">
            Description
          </Text>
          <Text selectable>{description}</Text>
        </View>
      )}
    </BrowsePage>
  )
}
