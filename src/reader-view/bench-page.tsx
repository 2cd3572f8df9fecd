import { Stack, useLocalSearchParams, useRouter } from 'expo-router'
import { useEffect, useRef, useState } from 'react'
import { Pressable, ScrollView, View } from 'react-native'
import type { Locator } from '#app/core/locator.ts'
import { openPublication, Storyteller } from '#app/core/storyteller.ts'
import { files } from '#app/platform/files.ts'
import { dataDirectory } from '#app/platform/folders.ts'
import { FilterChip } from '#app/ui/filter-chip.tsx'
import { Text } from '#app/ui/text.tsx'
import { EPUBView, type EPUBViewHandle } from './epub-view.tsx'

/** Each choice stands in the address, so that a script or a link can ask for it. */
const choices = {
  page: ['White', 'Sepia', 'Dark', 'Black'],
  font: ['Literata', 'Rozove', 'Ravurozur', 'OpenDyslexic'],
  scale: ['0.7', '1.1', '1.5', '2'],
  align: ['justify', 'left'],
  columns: ['auto', '1', '2'],
}
const themes: Record<string, { foreground: string; background: string }> = {
  White: { foreground: '#1c1c1e', background: '#ffffff' },
  Sepia: { foreground: '#4b3a28', background: '#f4ecd8' },
  Dark: { foreground: '#dee2e6', background: '#212529' },
  Black: { foreground: '#f1f3f5', background: '#000000' },
}
type Choices = { [K in keyof typeof choices]?: string } & { book?: string }

/** Folders of unpacked books, however deep the app keeps them. */
async function findBooks(folder: string, depth = 5): Promise<string[]> {
  const names = await files.list(folder).catch((): string[] => [])
  if (names.includes('META-INF')) return [folder]
  if (!depth) return []
  const found = await Promise.all(
    names.map((name) => findBooks(`${folder}${encodeURIComponent(name)}/`, depth - 1)),
  )
  return found.flat()
}

/** Any unpacked book of the data folder in the reader view: `/reader-bench?book=Books/moby-dick/&page=Dark`. */
export function ReaderBench() {
  const { book, ...chosen } = useLocalSearchParams<Choices>()
  const router = useRouter()
  const [books, setBooks] = useState<string[]>([])
  useEffect(() => void findBooks(dataDirectory).then(setBooks), [])
  if (book) return <OpenedBook key={book} folder={book} chosen={chosen} />
  return (
    <ScrollView className="bg-background flex-1" contentContainerClassName="gap-3 p-6">
      <Stack.Screen options={{ title: 'Books of the data folder' }} />
      {books.map((folder) => (
        <Pressable
          key={folder}
          role="button"
          onPress={() => router.setParams({ book: folder.slice(dataDirectory.length) })}
        >
          <Text>{decodeURIComponent(folder.slice(dataDirectory.length))}</Text>
        </Pressable>
      ))}
      {!books.length && <Text>There is no unpacked book in {dataDirectory}</Text>}
    </ScrollView>
  )
}

function OpenedBook({ folder, chosen }: { folder: string; chosen: Choices }) {
  const router = useRouter()
  const view = useRef<EPUBViewHandle>(null)
  const [ready, setReady] = useState(false)
  const [menus, setMenus] = useState(false)
  const [place, setPlace] = useState<Locator>()
  const [said, setSaid] = useState('')
  useEffect(() => {
    openPublication(folder, dataDirectory + folder).then(
      () => setReady(true),
      (error: Error) => setSaid(error.message),
    )
    const keys = Storyteller.addListener('storyteller:keydown', ({ keyCode }) =>
      keyCode === 92 ? view.current?.goBackward() : view.current?.goForward(),
    )
    return () => keys.remove()
  }, [folder])
  const say = (event: string) => (record?: unknown) =>
    setSaid(`${event} ${record === undefined ? '' : JSON.stringify(record)}`)
  const theme = themes[chosen.page ?? 'White']!
  const { position, totalProgression = 0 } = place?.locations ?? {}
  return (
    <View className="flex-1" style={{ backgroundColor: theme.background }}>
      <Stack.Screen options={{ headerShown: false }} />
      {ready && (
        <EPUBView
          ref={view}
          bookUuid={folder}
          colorTheme={theme}
          fontFamily={chosen.font}
          fontScale={Number(chosen.scale ?? 1.1)}
          textAlign={chosen.align === 'left' ? 'left' : 'justify'}
          columnCount={chosen.columns}
          onLocatorChange={setPlace}
          onMiddleTouch={() => setMenus(!menus)}
          onSelection={say('selection')}
          onHighlightTap={say('highlight')}
          onShowFootnote={say('footnote')}
          onDoubleTouch={say('double touch')}
          onEndOfBookReached={say('end of book')}
        />
      )}
      <Text
        numberOfLines={1}
        className="absolute inset-x-10 bottom-1 text-center text-xs"
        style={{ color: theme.foreground, opacity: 0.6, pointerEvents: 'none' }}
      >
        {said || (place && `Page ${position} · ${Math.round(totalProgression * 100)}%`)}
      </Text>
      {menus && (
        <View className="bg-card absolute inset-x-0 top-0 gap-2 p-2">
          {Object.entries(choices).map(([name, options]) => (
            <View key={name} className="flex-row gap-1.5">
              {options.map((option) => (
                <FilterChip
                  key={option}
                  label={option}
                  selected={chosen[name as keyof typeof choices] === option}
                  onPress={() => router.setParams({ [name]: option })}
                />
              ))}
            </View>
          ))}
        </View>
      )}
    </View>
  )
}
