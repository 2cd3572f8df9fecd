import { type ReactNode, useMemo, useState } from 'react'
import { View } from 'react-native'
import { coverAuthHeaders, useGetServerCoverAuthQuery } from '#app/features/covers/credentials.ts'
import { MiniPlayerSpacer } from '#app/features/player/mini/mini-player-height.tsx'
import { BrowseCoverGrid, BrowsePage } from '#app/features/shelves/grids/browse-stack.tsx'
import type { OpdsEntry, OpdsNavigationEntry } from '#app/services/opds/feed-adapter.ts'
import { isSupportedAcquisition, opdsFormatFromMime } from '#app/services/opds/link-formats.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { IconButton } from '#app/ui/controls/icon-button.tsx'
import { Input } from '#app/ui/controls/text-input.tsx'
import { ContentColumn } from '#app/ui/layout/layout.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { Text } from '#app/ui/text/text.tsx'

export function CatalogSearchField({
  onSearch,
  onClear,
}: {
  onSearch: (terms: string) => void
  onClear?: () => void
}) {
  const [text, setText] = useState('')
  function clear() {
    setText('')
    onClear?.()
  }
  return (
    <View className="mb-4 justify-center">
      <Input
        placeholder="Search catalog…"
        accessibilityLabel="Search catalog"
        autoCapitalize="none"
        autoCorrect={false}
        returnKeyType="search"
        maxFontSizeMultiplier={1.5}
        className="pe-11"
        value={text}
        onChangeText={setText}
        onSubmitEditing={() => text.trim() && onSearch(text.trim())}
      />
      {!!text && (
        <IconButton
          icon="xmark.circle.fill"
          iconSize={18}
          iconClassName="text-muted-foreground"
          accessibilityLabel="Clear search"
          className="absolute end-0"
          onPress={clear}
        />
      )}
    </View>
  )
}

const NoItems = () => (
  <View>
    <Text variant="muted" className="py-8 text-center">
      No items in this catalog
    </Text>
  </View>
)

type NextPage = {
  onLoadMore?: () => void
  /** Why the next page couldn't be loaded. */
  loadError?: string
  /** Set when the catalog asked for a login. */
  onSignIn?: () => void
  isLoadingMore: boolean
}
const LoadMore = ({ onLoadMore, loadError, onSignIn, isLoadingMore }: NextPage) => (
  <>
    {!!loadError && (
      <Text role="alert" variant="muted" className="mt-4 px-4 text-center">
        {loadError}
      </Text>
    )}
    {onSignIn && (
      <Button className="mt-4 self-center" onPress={onSignIn}>
        <Text>Sign in</Text>
      </Button>
    )}
    {onLoadMore && (
      <Button variant="secondary" className="my-4 self-center" disabled={isLoadingMore} onPress={onLoadMore}>
        <Text>{isLoadingMore ? 'Loading…' : 'Load more'}</Text>
      </Button>
    )}
  </>
)

export const NavigationFeedView = ({
  sections,
  header,
  onNavigate,
  ...nextPage
}: NextPage & {
  sections: readonly OpdsNavigationEntry[]
  header: ReactNode
  onNavigate: (href: string) => void
}) => (
  <BrowsePage>
    {header}
    {sections.length ? (
      <ListSection>
        {sections.map(({ title, href }, index) => (
          <ListRow key={index} title={title} icon="folder" chevron onPress={() => onNavigate(href)} />
        ))}
      </ListSection>
    ) : (
      <NoItems />
    )}
    <LoadMore {...nextPage} />
  </BrowsePage>
)

export function AcquisitionFeedView({
  serverUuid,
  title,
  books,
  header,
  onBookPress,
  ...nextPage
}: NextPage & {
  serverUuid: string
  title: string
  books: readonly OpdsEntry[]
  header: ReactNode
  onBookPress: (entry: OpdsEntry) => void
}) {
  const { data: coverAuth } = useGetServerCoverAuthQuery({ serverUuid })
  const items = useMemo(
    () =>
      books.map((entry) => {
        // A request without the login would fail, and the cell would remember that
        const coverUri = coverAuth && (entry.thumbnailUrl ?? entry.imageUrl)
        const formats = entry.acquisitionLinks
          .filter(isSupportedAcquisition)
          .map(({ type }) => opdsFormatFromMime(type))
        return {
          ...entry,
          coverUri,
          coverHeaders: coverAuthHeaders(coverUri, coverAuth),
          formats: { ebook: formats.includes('ebook'), audio: formats.includes('audiobook') },
        }
      }),
    [books, coverAuth],
  )
  return (
    <BrowseCoverGrid
      label={`${title} grid`}
      shape="book"
      items={items}
      onPress={onBookPress}
      ListHeaderComponent={<ContentColumn className="px-3 pt-4">{header}</ContentColumn>}
      ListEmptyComponent={NoItems}
      ListFooterComponent={
        <View>
          <LoadMore {...nextPage} />
          <MiniPlayerSpacer />
        </View>
      }
    />
  )
}
