import { buildAudiobookManifest, getPositions, openPublication } from '#app/core/native/native-player.ts'
import {
  parseLocalizedString,
  readiumToStorytellerAuthors,
} from '#app/lib/publication/publication-metadata.ts'
import { randomUUID } from '#app/platform/random.ts'
import { files } from '#app/platform/storage/files.ts'
import { dataDirectory } from '#app/platform/storage/folders.ts'
import {
  readBookIds,
  readBookmarks,
  readBookPreferences,
  readGlobalPreferences,
  readHighlights,
  readLocator,
  readServerAddress,
} from './earlier-store.ts'
import type { Handle } from './statements.ts'

/** Returns the preferences of the first version, else the defaults of a new library. */
export async function initialPreferences(): Promise<Record<string, unknown>> {
  const { customFonts: _, ...preferences } = await readGlobalPreferences()
  const fonts = await files.list(`${dataDirectory}fonts/`).catch(() => [])
  const customFonts = fonts.map((filename) => {
    const dot = filename.lastIndexOf('.')
    return { filename, name: filename.slice(0, dot), type: filename.slice(dot + 1) }
  })
  return { ...preferences, customFonts }
}

function isoDate(text: string | undefined): string | null {
  const date = new Date(text ?? '')
  return Number.isNaN(date.getTime()) ? null : date.toISOString()
}

async function gather(id: number) {
  const key = String(id)
  const manifest = await openPublication(key, `${dataDirectory}books/extracted/${id}/`)
  return {
    id,
    uuid: randomUUID(),
    title: parseLocalizedString(manifest.metadata.title),
    manifest,
    audioManifest: await buildAudiobookManifest(key),
    positions: await getPositions(key),
    bookmarks: await readBookmarks(id),
    highlights: await readHighlights(id),
    place: await readLocator(id),
    preferences: await readBookPreferences(id),
  }
}
type Gathered = Awaited<ReturnType<typeof gather>>

type Statuses = { toBeRead: string; completed: string }

async function insertBook(db: Handle, book: Gathered, server: string | null, statuses: Statuses) {
  const { id, uuid, title, place } = book
  const { metadata } = book.manifest
  const insert = async (table: string, rows: Record<string, unknown>[]) => {
    const values = rows.map((row) => ({ uuid: randomUUID(), ...row }))
    if (rows.length) await db.insertInto(table).values(values).execute()
  }
  await insert('book', [
    {
      uuid,
      id,
      title,
      subtitle: metadata.subtitle ? parseLocalizedString(metadata.subtitle) : null,
      description: metadata.description || null,
      language: [metadata.language].flat()[0] ?? null,
      publication_date: isoDate(metadata.published),
      server_uuid: server,
      ebook_cover_url: `${dataDirectory}books/covers/${id}.jpg`,
      audiobook_cover_url: `${dataDirectory}books/audiocovers/${id}.jpg`,
    },
  ])
  const isRead = (place?.locator.locations?.totalProgression ?? 0) > 0.98
  await insert('book_to_status', [
    { book_uuid: uuid, status_uuid: isRead ? statuses.completed : statuses.toBeRead },
  ])
  await insert('readaloud', [
    {
      book_uuid: uuid,
      download_status: 'DOWNLOADED',
      download_progress: 100,
      status: 'ALIGNED',
      epub_manifest: JSON.stringify(book.manifest),
      audio_manifest: JSON.stringify(book.audioManifest),
      positions: JSON.stringify(book.positions),
    },
  ])
  await insert(
    'book_preferences',
    Object.entries(book.preferences).map(([name, value]) => ({
      book_uuid: uuid,
      name,
      value: JSON.stringify(value),
    })),
  )

  /** Inserts separate rows for each book, even for a name that another book has. */
  const insertNamed = async (
    kind: 'creator' | 'series' | 'tag',
    rows: { named: Record<string, unknown>; link?: Record<string, unknown> }[],
  ) => {
    const ids = rows.map(() => randomUUID())
    await insert(
      kind,
      rows.map(({ named }, at) => ({ uuid: ids[at], ...named })),
    )
    await insert(
      `book_to_${kind}`,
      rows.map(({ link }, at) => ({ book_uuid: uuid, [`${kind}_uuid`]: ids[at], ...link })),
    )
  }
  await insertNamed(
    'creator',
    readiumToStorytellerAuthors(metadata.author).map(({ name, file_as }) => ({
      named: { name, file_as },
      link: { role: 'aut' },
    })),
  )
  await insertNamed(
    'series',
    (metadata.belongsTo?.series ?? []).map(({ name, position }) => ({
      named: { name },
      link: { position: position ?? null },
    })),
  )
  await insertNamed(
    'tag',
    (metadata.subject ?? []).map((name) => ({ named: { name } })),
  )

  await insert(
    'highlight',
    book.highlights.map(({ color, locator }) => ({
      book_uuid: uuid,
      color,
      locator: JSON.stringify(locator),
    })),
  )
  await insert(
    'bookmark',
    book.bookmarks.map((locator) => ({ book_uuid: uuid, locator: JSON.stringify(locator) })),
  )
  if (place)
    await insert('position', [
      // Servers sent times with a fraction, which the column rejects
      { book_uuid: uuid, timestamp: Math.trunc(place.timestamp), locator: JSON.stringify(place.locator) },
    ])
}

/**
 * Imports the library of the first version, if there is one. Its store is only read. The files are moved later, so that
 * everything stays in place if this fails.
 */
export async function importEarlierStore(db: Handle, statuses: Statuses) {
  const address = await readServerAddress()
  const server = address ? { uuid: randomUUID(), base_url: new URL(address).origin } : null
  const books: Gathered[] = []
  for (const id of await readBookIds()) books.push(await gather(id))
  if (server) await db.insertInto('server').values(server).execute()
  for (const book of books) await insertBook(db, book, server?.uuid ?? null, statuses)
}
