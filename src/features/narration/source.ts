import { uniq } from 'es-toolkit/array'
import { delay } from 'es-toolkit/promise'
import { sql } from 'kysely'
import { decodeHtmlEntities } from '#app/database/books/text.ts'
import { db } from '#app/database/handles.ts'
import { readRow } from '#app/database/read-row.ts'
import { readBookFile } from '#app/database/storage/book-files.ts'
import { withoutFragment } from '#app/lib/publication/hrefs.ts'
import { voicesForText } from '#app/lib/speech/narration-plan.ts'
import { maybeEnglish } from '#app/lib/speech/scripts.ts'
import { chapterParagraphTexts } from '#app/lib/speech/segment-chapter.ts'
import { languageCode, manifestLanguage } from '#app/lib/speech/sentences.ts'
import type { TtsVoice } from '#app/platform/speech/voices.ts'

type TocEntry = { href?: string; title?: string; children?: readonly TocEntry[] }
export type NarrationSource = NonNullable<Awaited<ReturnType<typeof getNarrationSource>>>

/** Returns what a narration needs of a book. A language that the user has corrected replaces that of the file. */
export async function getNarrationSource(bookUuid: string) {
  const row = await db
    .selectFrom('book')
    .leftJoin('ebook', 'ebook.bookUuid', 'book.uuid')
    .leftJoin('position', 'position.bookUuid', 'book.uuid')
    .leftJoin('bookMetadataOverride as edit', 'edit.bookUuid', 'book.uuid')
    .select(sql<string | null>`edit.fields ->> 'language'`.as('editedLanguage'))
    .select([
      'book.title',
      'book.ebookCoverLocalPath',
      'book.ebookCoverUrl',
      'ebook.downloadStatus as ebookDownloadStatus',
      'ebook.manifest',
      'position.locator',
    ])
    .where('book.uuid', '=', bookUuid)
    .executeTakeFirst()
  if (!row) return null
  const { title, locator, editedLanguage, manifest, ...rest } = row
  const language = editedLanguage && languageCode(editedLanguage)
  return {
    ...rest,
    title: decodeHtmlEntities(title),
    locatorHref: locator?.href ?? null,
    correctedLanguage: language || null,
    manifest: manifest && language ? { ...manifest, metadata: { ...manifest.metadata, language } } : manifest,
  }
}

/** Letters that suffice to recognise the script. */
const SAMPLE_LENGTH = 500
/** Returns some text from the middle of the book, as the first pages can be in another language. */
export async function getTextSample(bookUuid: string): Promise<string> {
  const order = (await getNarrationSource(bookUuid))?.manifest?.readingOrder ?? []
  let sample = ''
  for (const { href } of order.slice(Math.floor(order.length / 2))) {
    const chapter = await readBookFile(bookUuid, 'ebook', href).catch(() => '')
    sample += chapterParagraphTexts(chapter).join(' ')
    if (sample.length > SAMPLE_LENGTH) break
  }
  return sample
}

/** Returns those of the voices that can read the downloaded ebook. */
export async function voicesForBook(bookUuid: string, voices: readonly TtsVoice[]): Promise<TtsVoice[]> {
  const [source, text] = await Promise.all([getNarrationSource(bookUuid), getTextSample(bookUuid)])
  return voicesForText(text, manifestLanguage(source?.manifest?.metadata.language), voices)
}

/** Returns false if the book isn't in English. Without the ebook's text, the stated language counts. */
export async function maybeEnglishBook(bookUuid: string): Promise<boolean> {
  const text = await getTextSample(bookUuid)
  if (text) return maybeEnglish(text)
  const book = await readRow('book', { uuid: bookUuid }, 'language')
  return [null, 'en'].includes(languageCode(book?.language ?? ''))
}

const flatten = (toc: readonly TocEntry[] = []): TocEntry[] =>
  toc.flatMap((entry) => [entry, ...flatten(entry.children)])

const findTocTitle = (toc: readonly TocEntry[] | undefined, href: string): string | undefined =>
  flatten(toc).find((entry) => withoutFragment(entry.href) === withoutFragment(href))?.title

/** Returns the reading order without entries that have no file, each with its index and its title. */
export const narrationChapters = ({ readingOrder, toc }: NonNullable<NarrationSource['manifest']>) =>
  readingOrder
    .filter(({ href }) => href)
    .map(({ href, title }, index) => ({ index, href, title: findTocTitle(toc, href) || title || undefined }))

export const findStartChapter = (
  readingOrder: readonly { href: string }[],
  locatorHref: string | null,
): number =>
  locatorHref
    ? Math.max(
        0,
        readingOrder.findIndex(({ href }) => withoutFragment(href) === withoutFragment(locatorHref)),
      )
    : 0

/** Returns the current chapter first, then its neighbours, then the others from the beginning. */
export const narrationChapterOrder = (indexes: readonly number[], start: number): number[] =>
  uniq([
    ...[start, start + 1, start - 1].filter((index) => indexes.includes(index)),
    ...indexes.toSorted((a, b) => a - b),
  ])

export const yieldToUi = (): Promise<void> => delay(0)
