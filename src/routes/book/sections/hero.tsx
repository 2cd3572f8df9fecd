import { memo, useCallback, useRef, useState } from 'react'
import { type GestureResponderEvent, Pressable, View } from 'react-native'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { BookCover } from '#app/features/covers/book-cover.tsx'
import { entryFormats, entryCoverBooks } from '#app/features/covers/entry-formats.ts'
import { BookThumbnailImage } from '#app/features/shelves/book-thumbnail.tsx'
import { HomeMetaRow } from '#app/features/shelves/marks.tsx'
import { TabLink } from '#app/ui/tabs/tab-link.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { heroSeriesLine, subtitleRepeatsSeries } from './hero-texts.ts'
import { FullScreenPoster } from './poster.tsx'

const DOUBLE_TAP_MS = 400
/** A longer title is smaller and shortened, so that the buttons below stay visible. */
const LONG_TITLE_LENGTH = 90

export const BookHeroSection = memo(function BookHeroSection({
  book,
  heroCoverWidth,
}: {
  book: EntryBook
  heroCoverWidth: number
}) {
  const [series] = book.series
  const { subtitle } = book
  return (
    <View className="mb-6 items-center">
      <HeroCover book={book} width={heroCoverWidth} />
      <View className="mt-4 mb-3 w-full items-center">
        <HomeMetaRow book={book} centered large />
      </View>
      <View className="w-full items-center gap-1">
        <Title key={book.uuid} title={book.title} />
        {!!subtitle && !subtitleRepeatsSeries(subtitle, series?.name) && (
          <Text variant="muted" numberOfLines={2} className="text-center">
            {subtitle}
          </Text>
        )}
        {series && (
          <TabLink
            asChild
            href={{ pathname: 'series/[uuid]', params: { uuid: series.uuid, name: series.name } }}
          >
            <Pressable
              role="link"
              accessibilityLabel={heroSeriesLine(series)}
              accessibilityHint="Open series"
              hitSlop={8}
              className="group max-w-full active:opacity-60"
            >
              <Text variant="muted" numberOfLines={2} className="text-center group-hover:underline">
                {heroSeriesLine(series)}
              </Text>
            </Pressable>
          </TabLink>
        )}
        <Creators kind="author" people={book.authors} />
        <Creators kind="narrator" people={book.narrators} />
      </View>
    </View>
  )
})

function HeroCover({ book, width }: { book: EntryBook; width: number }) {
  const formats = entryFormats(book)
  const shape = formats.coverKind === 'audio' ? 'square' : 'cover'
  const [poster, setPoster] = useState<'unmounted' | 'open' | 'closed'>('unmounted')
  const close = useCallback(() => setPoster('closed'), [setPoster])
  const lastTapAt = useRef(-Infinity)
  const onPress = ({ nativeEvent, timeStamp }: GestureResponderEvent) => {
    // The keyboard and screen readers report no clicks, and open it with one press
    const byPointer = !('detail' in nativeEvent) || nativeEvent.detail !== 0
    if (!byPointer || timeStamp - lastTapAt.current < DOUBLE_TAP_MS) setPoster('open')
    lastTapAt.current = timeStamp
  }
  return (
    <View className="mt-4">
      {/* The cover's own colours, as light on the page behind it */}
      <View
        aria-hidden
        className="pointer-events-none absolute -inset-x-3 top-14 -bottom-1 opacity-50 blur-2xl saturate-150 dark:opacity-35"
      >
        <BookCover
          book={entryCoverBooks(book, formats)[formats.coverKind]}
          kind={formats.coverKind}
          displayWidth={width}
          style={{ width: '100%', height: '100%' }}
        />
      </View>
      <Pressable
        role="button"
        accessibilityLabel={`Cover of ${book.title}`}
        accessibilityHint="Shows the cover full screen"
        accessibilityActions={[{ name: 'activate' }]}
        onAccessibilityAction={() => setPoster('open')}
        onPress={onPress}
        // The second cover reaches over the sides, where Safari cuts off what has a shadow of this kind
        className="-mx-3 cursor-zoom-in rounded-lg px-3 drop-shadow-xl select-none"
      >
        <BookThumbnailImage book={book} width={width} shape={shape} />
      </Pressable>
      {poster !== 'unmounted' && (
        <FullScreenPoster book={book} shape={shape} visible={poster === 'open'} onClose={close} />
      )}
    </View>
  )
}

function Title({ title }: { title: string }) {
  const [unfolded, setUnfolded] = useState(false)
  const isLong = title.length > LONG_TITLE_LENGTH
  const heading = (
    <Text
      role="heading"
      aria-level={1}
      variant={isLong ? 'h4' : 'h3'}
      numberOfLines={isLong && !unfolded ? 3 : undefined}
      className="max-w-full text-center leading-[1.28]"
    >
      {title}
    </Text>
  )
  if (!isLong) return heading
  return (
    <Pressable
      aria-expanded={unfolded}
      accessibilityHint="Shows the whole title"
      onPress={() => setUnfolded(!unfolded)}
      className="max-w-full"
    >
      {heading}
    </Pressable>
  )
}

const CREATOR_WORDS = { author: 'Author', narrator: 'Narrator' }

function Creators({
  kind,
  people,
}: {
  kind: 'author' | 'narrator'
  people: readonly { uuid: string | null; name: string }[]
}) {
  const named = people.filter(({ name }) => name.trim())
  if (!named.length) return null
  return (
    <View className="max-w-full flex-row flex-wrap items-baseline justify-center gap-x-1">
      {kind === 'narrator' && (
        <Text variant="muted" className="text-[1rem]">
          Narrated by
        </Text>
      )}
      {named.map(({ uuid, name }, index) => {
        const text = (
          <Text
            className={cn(
              'text-center text-[1rem] font-medium',
              uuid ? 'text-primary group-hover:underline' : 'text-muted-foreground',
            )}
          >
            {index < named.length - 1 ? `${name},` : name}
          </Text>
        )
        if (!uuid) return <View key={name}>{text}</View>
        return (
          <TabLink key={uuid} asChild href={{ pathname: `${kind}/[uuid]`, params: { uuid, name } }}>
            <Pressable
              role="link"
              accessibilityLabel={`${CREATOR_WORDS[kind]} ${name}`}
              accessibilityHint={`Open ${kind} details`}
              hitSlop={10}
              className="group max-w-full active:opacity-60"
            >
              {text}
            </Pressable>
          </TabLink>
        )
      })}
    </View>
  )
}
