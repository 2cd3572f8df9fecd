import { useMemo } from 'react'
import { Pressable, View } from 'react-native'
import { getBookByServerBookUuid } from '#app/database/books/lookups.ts'
import { toExactPercent } from '#app/features/library/creation-view.ts'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { getAuthorNames } from '#app/features/shelves/book-text.ts'
import { ServersPageLayout } from '#app/features/sources/servers-page-layout.tsx'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { ReadaloudStatusBadge } from '#app/routes/book/sections/readaloud-banners.tsx'
import {
  filterProcessingBooks,
  getReadaloudVariant,
  getRowDetail,
  getStatusLabel,
  STATUS_COLOR_TOKENS,
} from '#app/routes/book/sections/readaloud-status.ts'
import { usePolledServerBooks } from '#app/routes/servers/server-list.tsx'
import type { StorytellerBook } from '#app/services/storyteller/book-record.ts'
import { LoginButton } from '#app/services/storyteller/login-button.tsx'
import { useHapticsSetting } from '#app/ui/controls/haptics.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import type { ServerBodyProps } from './provider-bodies.ts'
import { ServerBooksRow } from './server-books-row.tsx'

function ServerReadaloudRow({ book, serverUuid }: { book: StorytellerBook; serverUuid: string }) {
  const { tabPush } = useTabRouter()
  const haptics = useHapticsSetting()
  const { readaloud } = book
  const variant = getReadaloudVariant(readaloud?.status)
  const authors = getAuthorNames(book)
  const detail = getRowDetail(readaloud)
  const percent = variant === 'processing' ? toExactPercent(readaloud?.stageProgress) : 0

  async function open() {
    void haptics.selectionAsync()
    const local = await getBookByServerBookUuid(serverUuid, book.uuid)
    if (local) tabPush(`book/${local.uuid}`)
    else
      await showAlert(
        'Not in your library yet',
        "This book is still processing on the server and hasn't synced into your library. It will appear after the next library sync.",
      )
  }

  return (
    <Pressable
      role="button"
      onPress={() => void open()}
      className="hover:bg-secondary/25 gap-2 px-5 py-3 active:opacity-[0.96]"
    >
      <View className="flex-row items-center gap-3">
        <View className="min-w-0 flex-1">
          <Text numberOfLines={1}>{book.title}</Text>
          {!!authors && (
            <Text variant="muted" numberOfLines={1} className="text-sm">
              {authors}
            </Text>
          )}
        </View>
        <ReadaloudStatusBadge variant={variant} label={getStatusLabel(readaloud?.status, readaloud)} />
      </View>
      {detail && (
        <Text variant="muted" className="text-xs">
          {detail}
        </Text>
      )}
      {percent > 0 && (
        <View className="bg-secondary h-1 overflow-hidden rounded-full">
          <View className={cn('h-full', STATUS_COLOR_TOKENS[variant].bar)} style={{ width: `${percent}%` }} />
        </View>
      )}
    </Pressable>
  )
}

function ProcessingSection({
  serverUuid,
  books,
  emptyText,
}: {
  serverUuid: string
  books?: StorytellerBook[]
  emptyText?: string
}) {
  const processing = useMemo(() => filterProcessingBooks(books ?? []), [books])
  if (!processing.length && !emptyText) return null
  return (
    <ListSection header="Processing">
      {processing.map((book) => (
        <ServerReadaloudRow key={book.uuid} book={book} serverUuid={serverUuid} />
      ))}
      {!processing.length && (
        <Text variant="muted" className="px-5 py-4">
          {emptyText}
        </Text>
      )}
    </ListSection>
  )
}

export function StorytellerContent({ server: { uuid, username, baseUrl }, connection }: ServerBodyProps) {
  const { tabPush } = useTabRouter()
  const books = usePolledServerBooks(uuid)
  return (
    <>
      <ListSection>
        {username && connection?.lastStatus !== 'auth_failed' ? (
          <ListRow title="Account" subtitle={`Logged in as ${username}`} icon="person.crop.circle" />
        ) : (
          <View className="px-5 py-3">
            <LoginButton serverUrl={connection?.url ?? baseUrl} serverUuid={uuid} />
          </View>
        )}
      </ListSection>
      <ListSection>
        <ListRow
          title="Align & Merge Books"
          subtitle="Combine a downloaded ebook and audiobook into a readaloud"
          icon="waveform"
          onPress={() => tabPush(`server-merge/${uuid}`)}
        />
      </ListSection>
      <ProcessingSection serverUuid={uuid} books={books} />
      <ListSection>
        <ServerBooksRow serverUuid={uuid} providerType="storyteller_manual" listed={books?.length} />
      </ListSection>
    </>
  )
}

/** The whole page of the hosted server, whose other settings are managed by the service. */
export function HostedQueue({ serverUuid }: { serverUuid: string }) {
  const books = usePolledServerBooks(serverUuid)
  return (
    <ServersPageLayout>
      <ProcessingSection
        serverUuid={serverUuid}
        books={books}
        emptyText={books ? 'Nothing is waiting or being processed.' : 'Checking…'}
      />
    </ServersPageLayout>
  )
}
