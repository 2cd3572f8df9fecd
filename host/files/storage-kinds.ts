export type StorageCategory = 'raw' | 'extracted' | 'covers' | 'metadata' | 'database' | 'other'
export type BookFormat = 'ebook' | 'audiobook' | 'readaloud'
export type StoredFile = {
  category: StorageCategory
  /** The folder below "Books": one for each source. */
  bucket?: string
  format?: BookFormat
  /** The extension of an original book file. */
  ending?: string
}

/** What a file in the documents folder is for, by its path there. */
export function kindOfFile(path: string): StoredFile {
  const [top, bucket, book, ...rest] = path.split('/')
  if (top === 'database') return { category: 'metadata' }
  if (top !== 'Books' || !book || !rest.length) return { category: 'other' }
  const file = rest.join('/')
  const format = (kind: RegExp) => kind.exec(file)?.[1] as BookFormat | undefined
  const unpacked = format(/^extracted\/(ebook|audiobook|readaloud)\b/)
  if (unpacked) return { category: 'extracted', bucket, format: unpacked }
  if (/^[^/]*_(audio)?cover[([][^/]*$/.test(file)) return { category: 'covers', bucket }
  const original = format(/^[^/]*_(ebook|audiobook|readaloud)[([][^/]*$/)
  if (original)
    return { category: 'raw', bucket, format: original, ending: /\.(\w+)$/.exec(file)?.[1]?.toLowerCase() }
  return { category: 'metadata', bucket }
}
