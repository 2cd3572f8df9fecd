import { logger } from '#app/core/logging/logger.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { homeOpenTargets, pickAudiobookForText } from '#app/features/library/open-targets.ts'
import type { MediaSessionParams } from '#app/features/navigation/open-media.ts'
import type { MediaSurfaceKind } from '#app/features/playback/open-request.ts'
import {
  autoReadaloudAudioFor,
  entryHasPlayableReadaloud,
  readaloudForListen,
} from '#app/features/readalong/listen-choice.ts'
import { projectDecel } from '#app/ui/theme/motion.ts'

const formats = ['readaloud', 'audiobook', 'ebook'] as const

/** Returns the requested format if the book has it, else the best one. A link may request anything. */
export const resolveFormat = (
  asked: string | undefined,
  book: EntryBook | null | undefined,
): BookFormat | undefined =>
  formats.find((format) => format === asked) ??
  (book ? (formats.find((format) => book[format]) ?? 'ebook') : undefined)

export function resolveInitialMode({
  hasReader,
  hasListen,
  startAt,
}: {
  hasReader: boolean
  hasListen: boolean
  startAt?: string
}): MediaSurfaceKind {
  if (!hasListen) return 'read'
  return hasReader && startAt !== 'listen' ? 'read' : 'listen'
}

/** Replaces the requested format by a better one if the entry has it: a readaloud, or an ebook with its audiobook. */
export function resolveMediaParams(
  params: MediaSessionParams,
  book: EntryBook,
  autoReadaloudAvailable: boolean,
): MediaSessionParams {
  const { startAt, autoPlay, seekToHref } = params
  const asksForSound = !params.format && startAt === 'listen' && resolveFormat(undefined, book) === 'ebook'
  if (params.format === 'audiobook' || asksForSound) {
    const readaloudUuid = readaloudForListen(book)
    if (readaloudUuid)
      logger.info('[media] audiobook Listen opens the downloaded readaloud', {
        requestedUuid: book.uuid,
        readaloudUuid,
        audiobookDownloadStatus: book.audiobook?.downloadStatus ?? null,
      })
    // An address can ask an ebook for its audio, which only a linked copy has
    const linked = book.audiobook ? null : homeOpenTargets(book).listen
    const target = readaloudUuid ? { bookUuid: readaloudUuid, format: 'readaloud' as const } : linked
    if (!target) return params
    return {
      uuid: target.bookUuid,
      format: target.format,
      ...(startAt && { startAt }),
      ...(autoPlay && { autoPlay }),
    }
  }
  const audioUuid = autoReadaloudAudioFor({
    format: resolveFormat(params.format, book),
    autoReadaloudAvailable,
    ebookDownloadStatus: book.ebook?.downloadStatus,
    entryHasReadaloud: entryHasPlayableReadaloud(book),
    audioHolderUuid: pickAudiobookForText(book)?.bookUuid,
  })
  if (!audioUuid) return params
  return {
    uuid: audioUuid,
    format: 'audiobook',
    startAt: 'read',
    readEbookUuid: book.uuid,
    ...(seekToHref && { seekToHref }),
  }
}

/** Returns where the split moves after a drag: 0 is the listen pane, 1 the read pane. */
export const settleTarget = (pos: number, velocity: number, screenHeight: number): 0 | 1 =>
  projectDecel(pos * screenHeight, -velocity) > screenHeight / 2 ? 1 : 0
