import { memo } from 'react'
import { PixelRatio, type StyleProp, type ViewStyle } from 'react-native'
import { dataDirectory } from '#app/platform/storage/folders.ts'
import { useAppSelector } from '#app/store/hooks.ts'
import { type CoverKind, CoverView } from '#app/ui/covers/cover-view.tsx'
import { bookCoverArt } from './cover-art.ts'
import { useCoverPicture } from './cover-picture.ts'
import type { CoverBook } from './entry-formats.ts'
import { useSharedCoverAuth } from './use-shared-cover-auth.ts'

/** Narrower covers show no text. */
const LEAST_WIDTH_FOR_TEXT = 64

type Props = {
  book: CoverBook
  kind: CoverKind
  style?: StyleProp<ViewStyle>
  /** In points. Servers are asked for a picture of this size. */
  displayWidth?: number
  /** Shows the whole picture, with rounded corners. */
  fitWhole?: boolean
  radius?: number
  /** Blurs the picture, for backgrounds. */
  blurRadius?: number
}

/** A book's cover from its files or its server, or a generated one. It fills its container. */
export const BookCover = memo(function BookCover({ book, kind, displayWidth, ...look }: Props) {
  const auth = useSharedCoverAuth(book.serverUuid, book.serverProvider)
  const coverBust = useAppSelector(({ library }) => library.coverBust[book.uuid])
  const art = bookCoverArt({
    book,
    kind,
    baseUrl: book.serverBaseUrl ?? auth?.baseUrl,
    dataDirectory,
    displayWidth,
    pixelRatio: PixelRatio.get(),
    coverBust,
  })
  const { picture, isMissing, onError } = useCoverPicture(art, auth)
  return (
    <CoverView
      {...look}
      kind={kind}
      picture={picture}
      isPending={auth === undefined || (!!book.serverBookUuid && !isMissing)}
      hasReadaloud={!!book.readaloud}
      title={book.title}
      author={book.authors[0]?.name}
      showText={!look.blurRadius && (displayWidth === undefined || displayWidth >= LEAST_WIDTH_FOR_TEXT)}
      onError={onError}
    />
  )
})
