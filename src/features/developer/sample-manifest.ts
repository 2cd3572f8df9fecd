import { isRecord } from '#app/lib/json/is-record.ts'

export const SAMPLE_LIBRARY_MANIFEST = 'samples.json'
const KINDS: readonly unknown[] = ['ebook', 'audiobook', 'readaloud']

/** The kind and title of an entry are checked but not used: the import reads both from the file. */
type SampleBook = { file: string; work: string; progress: number }

const isName = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''

function parseEntry(entry: unknown, index: number): SampleBook {
  const fault = (text: string) => new Error(`books[${index}]${text}`)
  if (!isRecord(entry)) throw fault(" isn't an object")
  const { file, kind, title, work = file, progress = 0 } = entry
  if (!isName(file) || /^\.|[/\\]/.test(file)) throw fault('.file must be a plain file name')
  if (!KINDS.includes(kind)) throw fault('.kind is not a book kind')
  if (typeof title !== 'string') throw fault('.title must be a string')
  if (!isName(work)) throw fault('.work must be a name')
  if (typeof progress !== 'number' || progress < 0 || progress >= 1)
    throw fault('.progress must be from 0 to below 1')
  return { file, work, progress }
}

/** Throws an error for the first mistake in the manifest. */
export function parseSampleManifest(text: string): SampleBook[] {
  let manifest: unknown
  try {
    manifest = JSON.parse(text)
  } catch {
    throw new Error(`${SAMPLE_LIBRARY_MANIFEST} isn't valid JSON`)
  }
  if (!isRecord(manifest) || !Array.isArray(manifest.books))
    throw new Error(`${SAMPLE_LIBRARY_MANIFEST} has no books list`)
  return manifest.books.map(parseEntry)
}

/**
 * Groups books by work, in the order of their first books. The progress of a work is the first one given for any of its
 * books.
 */
export function groupSampleWorks(books: readonly SampleBook[]) {
  return [...Map.groupBy(books, ({ work }) => work)].map(([work, own]) => ({
    work,
    books: own,
    progress: own.find(({ progress }) => progress > 0)?.progress ?? 0,
  }))
}
