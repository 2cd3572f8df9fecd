import { compact } from 'es-toolkit/array'
import { router, Stack, useLocalSearchParams } from 'expo-router'
import { useCallback } from 'react'
import { getEntryBook } from '#app/database/entries/entry-books.ts'
import { listBlockedOutboxBookUuids } from '#app/features/reading-accounts/outbox.ts'
import { HARDCOVER } from '#app/features/reading-accounts/queries.ts'
import { BookThumbnailImage } from '#app/features/shelves/book-thumbnail.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'
import { Text } from '#app/ui/text.tsx'
import { useFocusLoad } from './use-focus-load.ts'

/** Lists the books whose changes can't be sent until the user chooses the matching book. */
export function NeedsMatchScreen() {
  const { provider = HARDCOVER, name = 'the tracker' } = useLocalSearchParams<{
    provider?: string
    name?: string
  }>()
  const [books] = useFocusLoad(
    useCallback(
      async () => compact(await Promise.all((await listBlockedOutboxBookUuids(provider)).map(getEntryBook))),
      [provider],
    ),
  )
  return (
    <SettingsScreen>
      <Stack.Screen options={{ title: 'Needs a Match' }} />
      {books?.length === 0 && (
        <Text variant="muted" className="py-16 text-center">
          Every book is matched. Nothing is waiting on you.
        </Text>
      )}
      {!!books?.length && (
        <>
          <Text variant="muted" className="px-4 py-3">
            {`${name} could not tell which book these are. Open one to pick it; its changes send once it is matched.`}
          </Text>
          <ListSection>
            {books.map((book) => (
              <ListRow
                key={book.uuid}
                accessibilityLabel={`Fix match for ${book.title}`}
                leading={<BookThumbnailImage book={book} width={40} radius={4} />}
                title={book.title}
                allowMultilineTitle
                subtitle={book.authors.map((author) => author.name).join(', ') || undefined}
                onPress={() =>
                  router.push({ pathname: '/reading-match/[uuid]', params: { uuid: book.uuid } })
                }
              />
            ))}
          </ListSection>
        </>
      )}
    </SettingsScreen>
  )
}
