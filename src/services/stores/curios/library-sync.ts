import { getBookRow } from '#app/database/books/book-query.ts'
import { decodeJsonObject } from '#app/database/json-columns.ts'
import { isSuccess } from '#app/features/downloads/runners/transfer.ts'
import { extensionOf } from '#app/lib/files/file-extensions.ts'
import { downloadAsync } from '#app/platform/downloads.ts'
import { randomUUID } from '#app/platform/random.ts'
import { files } from '#app/platform/storage/files.ts'
import { cacheDirectory } from '#app/platform/storage/folders.ts'
import { keyValues } from '#app/platform/storage/key-value.ts'
import { isWebPageType } from '#app/services/stores/download-import.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { downloadExtension, isCuriosDownload } from './addresses.ts'
import { type CuriosAsset, type CuriosBook, type CuriosWebClient, failureKind } from './client.ts'

type Outcome = 'added' | 'alreadyInLibrary' | 'noFile' | 'failed'
/** `bookUuid` is that of an added book in the library. `missing` is the part of it that couldn't be downloaded. */
type Added = { bookUuid?: string; missing?: 'ebook' | 'audiobook' }
export type CuriosSyncReport = Record<Outcome, (CuriosBook & Added)[]>

const IMPORTED_KEY = 'curios.imported'
/** The uuids of the library's books, by their ids in the store. */
const BOOKS_KEY = 'curios.books'
const AUDIO_EXTENSIONS = ['mp3', 'm4b', 'm4a']

/** Returns an empty set when the entry is missing or damaged. */
export async function loadImportedCuriosIds(): Promise<Set<string>> {
  try {
    const ids: unknown = JSON.parse((await keyValues.get(IMPORTED_KEY)) ?? '[]')
    return new Set(Array.isArray(ids) ? ids.filter((id) => typeof id === 'string') : [])
  } catch {
    return new Set()
  }
}

const readBookUuids = async () => decodeJsonObject(await keyValues.get(BOOKS_KEY)) ?? {}
async function markCuriosIdImported(id: string, bookUuid: string): Promise<void> {
  await keyValues.set(IMPORTED_KEY, JSON.stringify([...(await loadImportedCuriosIds()).add(id)]))
  await keyValues.set(BOOKS_KEY, JSON.stringify({ ...(await readBookUuids()), [id]: bookUuid }))
}

/** Returns the book that was imported for this id, unless the user has deleted it. */
export async function findImportedBook(id: string): Promise<string | undefined> {
  const { [id]: uuid } = await readBookUuids()
  return typeof uuid === 'string' && (await getBookRow(uuid)) ? uuid : undefined
}

function assetKind({ extension, url }: CuriosAsset): 'epub' | 'audio' | null {
  const own = extension ?? extensionOf(url)?.slice(1) ?? ''
  if (own === 'epub') return own
  return AUDIO_EXTENSIONS.includes(own) ? 'audio' : null
}

/** Downloads a file into the cache folder. Returns its address, or null when it isn't available. */
async function downloadCuriosAsset(asset: CuriosAsset): Promise<string | null> {
  if (!isCuriosDownload(asset.url)) return null
  const stem = `${cacheDirectory}curios-${randomUUID()}`
  const partial = `${stem}.download`
  try {
    const answer = await downloadAsync(asset.url, partial)
    const headers = new Headers(answer.headers)
    const extension = downloadExtension(asset.url, headers) ?? (assetKind(asset) && asset.extension)
    if (!isSuccess(answer.status) || isWebPageType(headers.get('content-type')) || !extension) return null
    await files.moveAsync({ from: partial, to: `${stem}.${extension}` })
    return `${stem}.${extension}`
  } catch {
    return null
  } finally {
    await files.deleteAsync(partial, { idempotent: true })
  }
}

/** Downloads all files or none: an incomplete audiobook isn't imported. */
async function downloadAll(assets: CuriosAsset[]): Promise<string[]> {
  const uris: string[] = []
  for (const asset of assets) {
    const uri = await downloadCuriosAsset(asset)
    if (!uri) {
      await Promise.all(uris.map((fetched) => files.deleteAsync(fetched, { idempotent: true })))
      return []
    }
    uris.push(uri)
  }
  return uris
}

async function importText(asset: CuriosAsset, name: string, dispatch: AppDispatch) {
  const url = await downloadCuriosAsset(asset)
  if (!url) return undefined
  const { importEbook } = await import('#app/features/import/import-ebook.ts')
  return importEbook({ url, name: `${name}.epub`, source: 'store' }, dispatch)
}

async function importAudio(assets: CuriosAsset[], title: string, dispatch: AppDispatch) {
  const urls = await downloadAll(assets)
  if (!urls.length) return undefined
  const { importAudiobook } = await import('#app/features/import/import-audiobook.ts')
  return importAudiobook({ mode: 'files', urls, title, source: 'store' }, dispatch)
}

/**
 * Imports a book. Its store id is saved only after everything has been imported, so that a failed part is tried again
 * next time.
 */
async function addBook(
  client: CuriosWebClient,
  { id, title }: CuriosBook,
  dispatch: AppDispatch,
): Promise<{ outcome: Outcome } & Added> {
  const assets = await client.bookAssets(id)
  const epub = assets.find((asset) => assetKind(asset) === 'epub')
  const audio = assets
    .filter((asset) => assetKind(asset) === 'audio')
    .toSorted((a, b) => a.sortOrder - b.sortOrder)
  if (!epub && !audio.length) return { outcome: 'noFile' }
  const ebook = epub && (await importText(epub, title, dispatch))
  const audiobook = audio.length ? await importAudio(audio, title, dispatch) : undefined
  const missing = epub && !ebook ? 'ebook' : audio.length && !audiobook ? 'audiobook' : undefined
  const bookUuid = ebook ?? audiobook
  if (bookUuid && !missing) await markCuriosIdImported(id, bookUuid)
  return { outcome: bookUuid ? 'added' : 'failed', bookUuid, missing }
}

/**
 * Imports the bought books that haven't been imported yet. One that the user chose is also imported again, for instance
 * because it was deleted. Ends when the user is signed out. Other failures affect only one book.
 */
export async function syncCuriosLibrary(
  client: CuriosWebClient,
  dispatch: AppDispatch,
  onlyIds?: ReadonlySet<string>,
): Promise<CuriosSyncReport> {
  const report: CuriosSyncReport = { added: [], alreadyInLibrary: [], noFile: [], failed: [] }
  const [owned, imported] = await Promise.all([client.ownedBooks(), loadImportedCuriosIds()])
  const wanted = owned.filter(({ id }) => onlyIds?.has(id) ?? true)
  for (const book of wanted) {
    try {
      if (!onlyIds && imported.has(book.id)) {
        report.alreadyInLibrary.push(book)
        continue
      }
      const known = new Set(Object.values(await readBookUuids()))
      const { outcome, ...added } = await addBook(client, book, dispatch)
      // The store may give a book another id
      const isKnown = !onlyIds && known.has(added.bookUuid)
      report[isKnown ? 'alreadyInLibrary' : outcome].push({ ...book, ...added })
    } catch (error) {
      if (failureKind(error) === 'auth') throw error
      report.failed.push(book)
    }
  }
  return report
}

export const describeSync = ({ added, noFile, failed }: CuriosSyncReport): string =>
  [
    added.length ? `Added ${added.length} to your library.` : !failed.length && 'Nothing new to add.',
    ...added.map(({ title, missing }) => missing && `The ${missing} of “${title}” couldn’t be downloaded.`),
    noFile.length &&
      `${noFile.length} ${noFile.length === 1 ? 'has' : 'have'} no EPUB or audiobook file on Curios.`,
    failed.length && `${failed.length} couldn’t be downloaded. Try again later.`,
  ]
    .filter(Boolean)
    .join('\n')
