import { View } from 'react-native'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { EntryNarrationJob } from '#app/features/book-menu/narration-action.ts'
import { entryFormats } from '#app/features/covers/entry-formats.ts'
import { entryHoldsCopy, getDownloadedFormats } from '#app/features/library/downloaded-formats.ts'
import { removedFromServer } from '#app/features/library/removed-from-server.ts'
import { useCreateNarration } from '#app/features/narration/use-create-narration.ts'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { PlaybackIssueBanner } from '#app/features/player/playback-issue-banner.tsx'
import { useAppSelector } from '#app/store/hooks.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { WarningCard } from '#app/ui/messages/warning-card.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { NarrationJobCard } from './sections/narration-cards.tsx'
import { ReadaloudProcessingBanner, ReadaloudSwapBanner } from './sections/readaloud-banners.tsx'
import { useServerReadaloud } from './use-server-readaloud.ts'

/** Notices about the book, such as a missing file. Empty for most books. */
export function BookNotices({
  book,
  settled,
  deletedOnServer,
  narrationJob,
}: {
  book: EntryBook
  settled: boolean
  deletedOnServer: boolean
  narrationJob: EntryNarrationJob | null
}) {
  const narration = useCreateNarration(book)
  const { tabPush } = useTabRouter()
  const { processing, onQueue } = useServerReadaloud(book, settled)
  const issue = useAppSelector(({ playback: { playbackIssue } }) =>
    playbackIssue && entryHoldsCopy(book, playbackIssue.bookUuid) ? playbackIssue : null,
  )
  const missingFrom = removedFromServer(book)
  const { hasEbook, hasAudio, hasReadaloud } = entryFormats(book)
  const { serverUuid, sources } = book
  const isSourceOff = !!serverUuid && !sources.length && !getDownloadedFormats(book).length
  return (
    <>
      {deletedOnServer && (
        <View role="alert" className="bg-secondary mb-4 rounded-2xl px-4 py-3">
          <Text className="text-sm">
            This book seems to have been deleted from the server. Your downloaded copy is still available
            here.
          </Text>
        </View>
      )}
      {/* Such as a comic on BookOrbit */}
      {!hasEbook && !hasAudio && !hasReadaloud && (
        <WarningCard
          className="mb-4"
          message="Lectern Voduro can't open this book: its server has no EPUB or audio file of it."
        />
      )}
      {processing && <ReadaloudProcessingBanner readaloud={processing} />}
      <ReadaloudSwapBanner book={book} />
      {!!missingFrom && (
        <View className="mb-4">
          <PlaybackIssueBanner message={`Removed from ${missingFrom}. Kept on this device.`} />
        </View>
      )}
      {isSourceOff && (
        <View className="mb-4">
          <PlaybackIssueBanner
            message="This book's server or library is turned off."
            onPress={() => tabPush(`server-detail/${serverUuid}`)}
          />
        </View>
      )}
      {issue && (
        <View className="mb-4">
          <PlaybackIssueBanner
            message={issue.message}
            onPress={issue.serverUuid ? () => tabPush(`server-detail/${issue.serverUuid}`) : undefined}
          />
        </View>
      )}
      {narrationJob && (
        <NarrationJobCard
          job={narrationJob}
          onRetry={narration.state.kind === 'hidden' ? undefined : narration.run}
        />
      )}
      {onQueue && (
        <Button variant="secondary" onPress={onQueue} className="mb-4 rounded-full">
          <Text>Queue for Readaloud</Text>
        </Button>
      )}
    </>
  )
}
