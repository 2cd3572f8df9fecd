import { type ComponentProps, useMemo } from 'react'
import { isChosenCover } from '#app/core/files/storage-layout.ts'
import { NarratedCover } from '#app/ui/covers/narrated-cover.tsx'
import { BookCover } from './book-cover.tsx'
import { entryCoverBooks, entryFormats } from './entry-formats.ts'

type Props = Pick<ComponentProps<typeof BookCover>, 'book' | 'style' | 'displayWidth' | 'blurRadius'>

/**
 * The square cover of the audio, the same for each copy of a book. For a narration made on this device, the ebook's cover
 * with headphones, unless the user has chosen one or has a real recording. An ebook that a voice reads aloud has only its own.
 */
export function AudioPoster({ book, style, ...look }: Props) {
  const covers = useMemo(() => entryCoverBooks(book), [book])
  const { hasBothCovers, coverKind } = useMemo(() => entryFormats(book), [book])
  const hasOwn =
    book.readaloud?.generated !== 'true' ||
    book.audiobook?.downloadStatus === 'DOWNLOADED' ||
    isChosenCover(covers.audio.audiobookCoverLocalPath)
  const kind = !hasOwn ? 'ebook' : hasBothCovers ? 'audio' : coverKind
  const cover = { ...look, book: covers[kind], kind } as const
  if (hasOwn || look.blurRadius) return <BookCover {...cover} style={style} />
  return (
    <NarratedCover style={style}>
      <BookCover {...cover} blurRadius={12} />
    </NarratedCover>
  )
}
