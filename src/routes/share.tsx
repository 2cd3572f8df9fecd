import { Redirect, Stack, useLocalSearchParams, useRouter } from 'expo-router'
import { useEffect, useRef, useState } from 'react'
import { View } from 'react-native'
import { logger } from '#app/core/logging/logger.ts'
import { getLibraryBooks, type LibraryEntry } from '#app/database/entries/library-entries.ts'
import { matchSharedBook } from '#app/database/entries/share-matching.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { BookResultsGrid } from './book-results-grid.tsx'

type Params = { title?: string; author?: string; sbu?: string; oid?: string }

async function findShared({ title, author, sbu, oid }: Params): Promise<LibraryEntry[]> {
  if (!title) return []
  try {
    return matchSharedBook(await getLibraryBooks(), {
      title,
      author: author || null,
      serverBookUuid: sbu || null,
      opdsEntryId: oid || null,
    })
  } catch (error) {
    logger.error(`[share] failed to resolve shared book: ${errorText(error)}`)
    return []
  }
}

/** Another link can arrive while the books of the first one are still shown. */
export function ShareRoute() {
  const params = useLocalSearchParams<Params>()
  return <SharedBook key={JSON.stringify(params)} params={params} />
}

/** Opens a shared book if it is in the library. */
function SharedBook({ params }: { params: Params }) {
  const router = useRouter()
  const [books, setBooks] = useState<LibraryEntry[]>()
  const asked = useRef(false)
  useEffect(() => {
    if (asked.current) return
    asked.current = true
    void findShared(params).then((found) => {
      setBooks(found)
      if (found.length) return
      const name = params.title ? `"${params.title}"` : 'This book'
      const by = params.author ? ` by ${params.author}` : ''
      void showAlert('Not in your library', `${name}${by} isn't in your library yet.`)
    })
  })
  if (!books) return <View className="bg-background flex-1" />
  const [first, ...more] = books
  if (!first) return <Redirect href="/" />
  const page = (uuid: string) => ({ pathname: '/book/[uuid]', params: { uuid } }) as never
  if (!more.length) return <Redirect href={page(first.uuid)} />
  return (
    <View className="bg-background flex-1">
      <Stack.Screen options={{ headerShown: true, title: params.title }} />
      <BookResultsGrid books={books} onPressBook={({ uuid }) => router.replace(page(uuid))} />
    </View>
  )
}
