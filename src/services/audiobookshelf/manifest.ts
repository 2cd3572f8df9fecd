import { countBy } from 'es-toolkit/array'
import { localMediaFilename } from '#app/core/files/storage-layout.ts'
import { createAudiobookManifest } from '#app/lib/publication/audiobook-profile.ts'
import type { AudiobookManifest, AudioContentsEntry } from '#app/lib/publication/manifests.ts'
import { stripTimeFragment, withRoundedTimeFragment } from '#app/lib/publication/time-fragments.ts'
import type { AbsAudioFile, AbsChapter, AbsItem } from './records.ts'
import { absAudioFileUrl } from './urls.ts'

type HrefFor = (file: AbsAudioFile) => string

/** A chapter that begins at most this long before a file's start belongs to that file. */
const BOUNDARY_TOLERANCE_SECONDS = 0.001

export const sortedAbsAudioFiles = ({ media }: AbsItem): AbsAudioFile[] =>
  (media.audioFiles ?? []).filter(({ exclude }) => !exclude).toSorted((a, b) => a.index - b.index)

/**
 * Converts the chapters to a table of contents. The server counts their times from the start of the book, a table of
 * contents from that of their file.
 */
export function absChapterToc(
  chapters: readonly AbsChapter[] | undefined,
  files: readonly AbsAudioFile[],
  hrefFor: HrefFor,
): AudioContentsEntry[] {
  if (!files.length) return []
  const starts = [0]
  for (const { duration } of files.slice(0, -1)) starts.push(starts.at(-1)! + (duration ?? 0))
  return (chapters ?? []).map(({ start, title }) => {
    const index = Math.max(
      0,
      starts.findLastIndex((fileStart) => fileStart <= start + BOUNDARY_TOLERANCE_SECONDS),
    )
    return {
      href: withRoundedTimeFragment(hrefFor(files[index]!), start - starts[index]!),
      title: title ?? undefined,
    }
  })
}

function buildManifest(
  item: AbsItem,
  hrefFor: HrefFor,
  { detailed }: { detailed: boolean },
): AudiobookManifest {
  const { metadata, duration, chapters } = item.media
  const { publisher, language, description } = detailed ? metadata : {}
  const files = sortedAbsAudioFiles(item)
  return createAudiobookManifest(
    {
      title: metadata.title,
      author: metadata.authorName,
      narrator: metadata.narratorName,
      publisher,
      language,
      duration,
      description,
    },
    files.map((file) => ({
      href: hrefFor(file),
      type: file.mimeType || 'audio/mpeg',
      duration: file.duration ?? 0,
      title: file.metadata.filename.replace(/\.[^.]*$/, ''),
    })),
    absChapterToc(chapters, files, hrefFor),
  )
}

export const absStreamingManifest = (item: AbsItem, baseUrl: string): AudiobookManifest =>
  buildManifest(item, ({ ino }) => absAudioFileUrl(baseUrl, item.id, ino), { detailed: false })

/**
 * Returns a function that names the book's files. Files of several disc folders often have the same name, and are then
 * numbered. "#" and "?" are removed on every platform, because the name is used as an href too.
 */
export function absLocalNames(item: AbsItem): HrefFor {
  const files = sortedAbsAudioFiles(item)
  const plainName: HrefFor = ({ metadata }) => localMediaFilename(metadata.filename, true)
  const uses = countBy(files, (file) => plainName(file).toLowerCase())
  return (file) =>
    uses[plainName(file).toLowerCase()]! > 1
      ? `${files.indexOf(file) + 1}-${plainName(file)}`
      : plainName(file)
}

export const absDownloadedManifest = (item: AbsItem): AudiobookManifest =>
  buildManifest(item, absLocalNames(item), { detailed: true })

export function absTocMatchesReadingOrder({ toc = [], readingOrder = [] }: AudiobookManifest): boolean {
  const hrefs = new Set(readingOrder.map(({ href }) => href))
  return toc.every(({ href }) => hrefs.has(stripTimeFragment(href)))
}
