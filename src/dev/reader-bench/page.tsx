import { Stack, useLocalSearchParams, useRouter } from 'expo-router'
import { createElement, useEffect, useRef, useState, type ChangeEvent } from 'react'
import { ScrollView, View } from 'react-native'
import { extractArchive } from '#app/core/files/archives.ts'
import { takeFile } from '#app/platform/bridge/device.ts'
import { onFilesDropped } from '#app/platform/storage/dropped-files.ts'
import { files } from '#app/platform/storage/files.ts'
import { cacheDirectory, dataDirectory } from '#app/platform/storage/folders.ts'
import { Button } from '#app/ui/button.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { Text } from '#app/ui/text.tsx'
import type { Choices } from './choices.ts'
import { BenchReader } from './reader.tsx'

/** Books of the data folder, packed or not, however deep the app keeps them. */
async function findBooks(folder: string, depth = 5): Promise<string[]> {
  if (folder.endsWith('.epub/')) return [folder.slice(0, -1)]
  const names = await files.list(folder).catch((): string[] => [])
  if (names.includes('META-INF')) return [folder]
  if (!depth) return []
  const found = await Promise.all(
    names.map((name) => findBooks(`${folder}${encodeURIComponent(name)}/`, depth - 1)),
  )
  return found.flat()
}

const unpacked = `${cacheDirectory}reader-bench/`
const nameOf = (uri: string) => uri.replace(/\/$/, '').split('/').at(-1)!

async function unpack(uri: string): Promise<string> {
  const folder = `${unpacked}${nameOf(uri)}/`
  await files.deleteAsync(folder, { idempotent: true })
  await extractArchive(uri, folder)
  return folder
}

/**
 * Any book in the reader view: of the data folder, as `/reader-bench?book=Books/moby-dick/&page=Dark`, or a file of
 * one's own, which stays unpacked under its name, so that it's there after a reload.
 */
export function ReaderBench() {
  const { book, taken, ...chosen } = useLocalSearchParams<Choices & { book?: string; taken?: string }>()
  const router = useRouter()
  const uri = taken ? `${unpacked}${encodeURIComponent(taken)}/` : book && dataDirectory + book
  if (!uri) return <AllBooks />
  const leave = () =>
    router.canGoBack() ? router.back() : router.setParams({ book: undefined, taken: undefined })
  return <Opening key={uri} uri={uri} chosen={chosen} onLeave={leave} />
}

function Opening({ uri, chosen, onLeave }: { uri: string; chosen: Choices; onLeave: () => void }) {
  const [folder, setFolder] = useState(uri.endsWith('/') ? uri : undefined)
  const [said, setSaid] = useState('Opening the book')
  useEffect(() => {
    if (!uri.endsWith('/')) void unpack(uri).then(setFolder, (error: Error) => setSaid(error.message))
  }, [uri])
  return folder ? (
    <BenchReader folder={folder} chosen={chosen} onLeave={onLeave} />
  ) : (
    <Text className="p-6">{said}</Text>
  )
}

function AllBooks() {
  const router = useRouter()
  const open = (params: { book: string } | { taken: string }) =>
    router.push({ pathname: '/reader-bench', params })
  const input = useRef<HTMLInputElement>(null)
  const [books, setBooks] = useState<string[]>([])
  const [trouble, setTrouble] = useState('')
  const take = (uri: string | undefined) =>
    uri &&
    void unpack(uri).then(
      (folder) => open({ taken: decodeURIComponent(nameOf(folder)) }),
      (error: Error) => setTrouble(error.message),
    )
  useEffect(() => void findBooks(dataDirectory).then(setBooks), [])
  useEffect(() => onFilesDropped(([uri]) => take(uri)))
  return (
    <ScrollView
      className="bg-background flex-1"
      contentContainerClassName="mx-auto w-full max-w-160 gap-6 py-8"
    >
      <Stack.Screen options={{ title: 'Any book' }} />
      <View className="items-start gap-4 px-5">
        <Text variant="h3" role="heading">
          Read any EPUB
        </Text>
        <Text variant="muted">Choose a file, or drop it here. It stays on this device.</Text>
        <Button size="lg" onPress={() => input.current?.click()}>
          <Text>Open an EPUB</Text>
        </Button>
        {createElement('input', {
          ref: input,
          type: 'file',
          accept: '.epub',
          hidden: true,
          'aria-label': 'Open an EPUB',
          onChange: ({ target }: ChangeEvent<HTMLInputElement>) =>
            target.files?.[0] && void takeFile(target.files[0]).then(take),
        })}
        {trouble !== '' && (
          <Text role="alert" className="text-destructive">
            {trouble}
          </Text>
        )}
      </View>
      <View>
        {books.map((uri) => (
          <ListRow
            key={uri}
            icon="book"
            title={decodeURIComponent(nameOf(uri))}
            subtitle={decodeURIComponent(uri.slice(dataDirectory.length))}
            onPress={() => open({ book: uri.slice(dataDirectory.length) })}
          />
        ))}
      </View>
    </ScrollView>
  )
}
