import { compact } from 'es-toolkit/array'
import { router, Stack } from 'expo-router'
import { getEntryBook } from '#app/database/entries/entry-books.ts'
import { listBlockedOutboxBookUuids } from '#app/features/reading-accounts/outbox.ts'
import { BookThumbnailImage } from '#app/features/shelves/book-thumbnail.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { useFocusLoad } from './use-focus-load.ts'

const loadBooks = async () =>
  compact(await Promise.all((await listBlockedOutboxBookUuids()).map(getEntryBook)))

/** Lists the books whose changes can't be sent until the user chooses the matching book. */
export function NeedsMatchScreen() {
  const [books] = useFocusLoad(loadBooks)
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
            Hardcover could not tell which book these are. Open one to pick it; its changes send once it is
            matched.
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
