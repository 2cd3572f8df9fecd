import { getAudiobookTranscriptUrl, getLocalBookExtractedUrl } from '#app/core/files/storage-layout.ts'
import { getResource, isPublicationOpen, openPublication } from '#app/core/native/native-player.ts'
import { getBookManifest } from '#app/features/deep-view/queries.ts'
import { readTranscriptTracks } from '#app/features/language-models/local-model.ts'
import { getAudiobookTranscript } from '#app/features/transcripts/queries.ts'
import { chapterWords } from '#app/lib/publication/chapter-text.ts'

export type ChapterSource = { heading?: string; readText: () => Promise<string> }

async function openForReading(bookUuid: string): Promise<void> {
  let failure: unknown
  for (const format of ['ebook', 'readaloud'] as const) {
    if (isPublicationOpen(bookUuid)) return
    try {
      await openPublication(bookUuid, getLocalBookExtractedUrl(bookUuid, format))
      return
    } catch (error) {
      failure = error
    }
  }
  throw failure instanceof Error ? failure : new Error("The book's publication could not be opened.")
}

async function listTranscriptSources(bookUuid: string): Promise<ChapterSource[]> {
  if ((await getAudiobookTranscript(bookUuid))?.status !== 'COMPLETE')
    throw new Error(
      'This book has no ebook and no saved transcription. Transcribe the audiobook first (Listen, then Transcribe).',
    )
  const tracks = await readTranscriptTracks(getAudiobookTranscriptUrl(bookUuid))
  if (!tracks.length) throw new Error('The saved transcription could not be read.')
  return tracks.map(({ text }, index) => ({ heading: `Track ${index + 1}`, readText: async () => text }))
}

/** Returns the chapters of the book's reading order or, for an audiobook without text, the tracks of its transcript. */
export async function listChapterSources(bookUuid: string): Promise<ChapterSource[]> {
  const manifest = await getBookManifest(bookUuid)
  if (!manifest) return listTranscriptSources(bookUuid)
  await openForReading(bookUuid)
  return manifest.readingOrder.map((link) => ({
    heading: link.title || undefined,
    readText: async () => chapterWords(await getResource(bookUuid, link)),
  }))
}
