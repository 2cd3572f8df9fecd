import { Stack, useLocalSearchParams, useRouter } from 'expo-router'
import { createElement, useEffect, useState, type ChangeEvent } from 'react'
import { ScrollView } from 'react-native'
import { extractArchive } from '#app/core/archives.ts'
import { takeFile } from '#app/platform/device.ts'
import { files } from '#app/platform/files.ts'
import { cacheDirectory, dataDirectory } from '#app/platform/folders.ts'
import { ListRow } from '#app/ui/list-row.tsx'
import { Text } from '#app/ui/text.tsx'
import { BenchReader, type Choices } from './bench-reader.tsx'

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

/** The folder of the book; a packed one is unpacked anew. */
async function folderOf(uri: string): Promise<string> {
  if (uri.endsWith('/')) return uri
  const folder = `${unpacked}${nameOf(uri)}/`
  await files.deleteAsync(folder, { idempotent: true })
  await extractArchive(uri, folder)
  return folder
}

/** Any book of the data folder in the reader view: `/reader-bench?book=Books/moby-dick/&page=Dark`, or a file of one's own. */
export function ReaderBench() {
  const { book, ...chosen } = useLocalSearchParams<Choices & { book?: string }>()
  const [taken, setTaken] = useState<string>()
  const uri = taken ?? (book && dataDirectory + book)
  return uri ? <Opening key={uri} uri={uri} chosen={chosen} /> : <AllBooks onTaken={setTaken} />
}

function Opening({ uri, chosen }: { uri: string; chosen: Choices }) {
  const [folder, setFolder] = useState<string>()
  const [said, setSaid] = useState('Opening the book')
  useEffect(() => void folderOf(uri).then(setFolder, (error: Error) => setSaid(error.message)), [uri])
  return folder ? <BenchReader folder={folder} chosen={chosen} /> : <Text className="p-6">{said}</Text>
}

function AllBooks({ onTaken }: { onTaken: (uri: string) => void }) {
  const router = useRouter()
  const [books, setBooks] = useState<string[]>([])
  useEffect(() => void findBooks(dataDirectory).then(setBooks), [])
  return (
    <ScrollView className="bg-background flex-1" contentContainerClassName="gap-3 p-6">
      <Stack.Screen options={{ title: 'Any book' }} />
      {createElement('input', {
        type: 'file',
        accept: '.epub',
        'aria-label': 'Open an EPUB',
        onChange: ({ target }: ChangeEvent<HTMLInputElement>) =>
          target.files?.[0] && void takeFile(target.files[0]).then(onTaken),
      })}
      {books.map((uri) => (
        <ListRow
          key={uri}
          icon="book"
          title={decodeURIComponent(uri.slice(dataDirectory.length))}
          onPress={() => router.setParams({ book: uri.slice(dataDirectory.length) })}
        />
      ))}
    </ScrollView>
  )
}
