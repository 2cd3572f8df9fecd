import { getLocalBookArchiveUrl, getLocalBookExtractedUrl } from '#app/core/files/storage-layout.ts'
import { UNKNOWN_AUTHOR } from '#app/database/books/unknown-author.ts'
import type { DownloadTarget } from '#app/database/storage/download-budget.ts'
import type { FilesShelfItem } from '#host/services/files-shelf.ts'

const MAX_NAME_LENGTH = 100

function shelfName(text: string | null | undefined, fallback: string): string {
  const name = (text ?? '')
    .normalize('NFC')
    .replace(/\p{Cc}/gu, '')
    .replace(/\s+/g, ' ')
    .replace(/ ?: ?/g, ' - ')
    .replace(/[/\\]/g, '-')
    .replace(/^[\s.]+|(?<![\s.])[\s.]+$/g, '')
  const characters = Array.from(name)
  if (characters.length <= MAX_NAME_LENGTH) return name || fallback
  const start = characters.slice(0, MAX_NAME_LENGTH).join('')
  const space = start.lastIndexOf(' ')
  return (space > MAX_NAME_LENGTH / 2 ? start.slice(0, space) : start).replace(/[\s,;.-]+$/, '') || fallback
}

export type ShelfRow = DownloadTarget & { entryUuid: string; entryTitle: string; entryAuthor: string | null }

/** One folder for each entry, numbered where author and title repeat. Linked copies differ by `id`. */
export function buildShelfItems(rows: readonly ShelfRow[]): FilesShelfItem[] {
  const folders = new Map<string, string>()
  const taken = new Set<string>()
  return rows
    .toSorted((a, b) => a.entryUuid.localeCompare(b.entryUuid))
    .map(({ bookUuid, format, entryUuid, entryTitle, entryAuthor }) => {
      const title = shelfName(entryTitle, 'Untitled')
      const plain = `${shelfName(entryAuthor, UNKNOWN_AUTHOR)}/${title}`
      let folder = folders.get(entryUuid) ?? plain
      if (!folders.has(entryUuid))
        for (let number = 2; taken.has(folder.toLowerCase()); number++) folder = `${plain} (${number})`
      folders.set(entryUuid, folder)
      taken.add(folder.toLowerCase())
      const isAudio = format === 'audiobook'
      return {
        kind: isAudio ? 'audio' : 'file',
        source: (isAudio ? getLocalBookExtractedUrl : getLocalBookArchiveUrl)(bookUuid, format),
        folder,
        name: format === 'readaloud' ? `${title} (Readaloud)` : title,
        id: bookUuid.slice(0, 8),
      }
    })
}
