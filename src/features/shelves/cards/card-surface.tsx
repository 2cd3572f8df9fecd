import type { ReactNode } from 'react'
import { View } from 'react-native'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { BookCover } from '#app/features/covers/book-cover.tsx'
import { entryCoverBooks } from '#app/features/covers/entry-formats.ts'
import { useColorTheme } from '#app/ui/theme/color-theme.ts'
import { GlassCard } from '#app/ui/theme/glass.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { CardPressArea } from './card-links.tsx'

type Props = { book: EntryBook; isAudio: boolean; testID?: string; children: ReactNode }

/** A large card tinted by the book's blurred cover. A press on it opens the book's details. */
export function BookCardSurface({ book, isAudio, testID, children }: Props) {
  const { dark } = useColorTheme()
  const kind = isAudio ? 'audio' : 'ebook'
  const Surface = dark ? View : GlassCard
  return (
    <Surface
      testID={testID}
      className={cn('overflow-hidden rounded-3xl', dark && 'bg-neutral-950')}
      {...(!dark && { tone: 'glass' })}
    >
      <View
        aria-hidden
        pointerEvents="none"
        className="absolute -inset-16"
        style={{ opacity: dark ? 0.9 : 0.22 }}
      >
        <BookCover book={entryCoverBooks(book)[kind]} kind={kind} displayWidth={60} blurRadius={40} />
      </View>
      {dark && <View pointerEvents="none" className="absolute inset-0 bg-black/55" />}
      <CardPressArea bookUuid={book.uuid} style={{ padding: 16, gap: 14 }}>
        {children}
      </CardPressArea>
    </Surface>
  )
}
