import { getAudioMimeType, isAudioFile } from '#app/lib/file-extensions.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import { parseLocalizedString } from '#app/lib/publication/publication-metadata.ts'
import { buildAudiobookManifest, openPublication } from '#app/core/native/storyteller.ts'
import { audioFiles } from '#app/platform/storage/audio-files.ts'
import { files } from '#app/platform/storage/files.ts'

export const isBook = (names: string[]) => names.includes('META-INF')

/** What a folder has to play: its audio files, or the narration of an unpacked book. */
export async function tracksOf(folder: string): Promise<PlayerTrack[]> {
  const names = await files.list(folder)
  const bookTitle = decodeURIComponent(folder.split('/').at(-2)!)
  const book = { bookUuid: folder, bookTitle, author: null, narrator: null, coverUri: null }
  if (isBook(names)) {
    const { metadata } = await openPublication(folder, folder)
    const { readingOrder = [] } = await buildAudiobookManifest(folder)
    return readingOrder.map(({ href, title = href, duration = 0, type }) => ({
      ...book,
      bookTitle: parseLocalizedString(metadata.title) || bookTitle,
      format: 'readaloud',
      title,
      duration,
      mimeType: type,
      relativeUri: href,
      uri: folder + href,
    }))
  }
  const audio = names.filter(isAudioFile).toSorted()
  return Promise.all(
    audio.map(async (name): Promise<PlayerTrack> => {
      const uri = folder + encodeURIComponent(name)
      const { title, duration, chapters } = await audioFiles.readAudioMetadata(uri)
      return {
        ...book,
        format: 'audiobook',
        title: title ?? name,
        duration,
        mimeType: getAudioMimeType(name),
        relativeUri: name,
        uri,
        chapters: chapters.map((chapter, index) => ({
          title: chapter.title,
          startTime: chapter.start,
          endTime: chapters[index + 1]?.start ?? duration,
        })),
      }
    }),
  )
}
