import { Pressable, View } from 'react-native'
import { logger } from '#app/core/logging/logger.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { ReadingListRow } from '#app/database/shelves/reading-lists.ts'
import { useReorderBooksInListMutation } from '#app/features/library/list-endpoints.ts'
import { Accordion, AccordionContent, AccordionItem, AccordionTrigger } from '#app/ui/controls/accordion.tsx'
import { ColorPickerDialog } from '#app/ui/controls/color-picker.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { ReorderableList } from '#app/ui/lists/reorderable-list.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { ListBadge } from './list-badge.tsx'
import { DEFAULT_LIST_COLOR, LIST_ICON_OPTIONS, listColorToHex, listIcon } from './list-palette.ts'
import type { ListPatch } from './list-prompts.ts'
import { useLocalOrder } from './use-local-order.ts'

export function ListLookSections({
  list,
  update,
}: {
  list: ReadingListRow
  update: (patch: ListPatch) => unknown
}) {
  const color = listColorToHex(list.color) ?? DEFAULT_LIST_COLOR
  const icon = listIcon(list.icon)
  return (
    <>
      <ListSection header="Color">
        <ListRow
          title="Accent color"
          subtitle="Tints this list's icon across the app"
          icon="paintpalette.fill"
          trailing={
            <ColorPickerDialog
              label="Accent color"
              key={color}
              initialValue={color}
              onSave={(chosen) => update({ color: chosen })}
            />
          }
        />
      </ListSection>
      <ListSection header="Icon">
        <Accordion>
          <AccordionItem value="icon" className="border-b-0">
            <AccordionTrigger className="min-h-14 px-5">
              <View className="flex-row items-center gap-3">
                <ListBadge icon={icon} color={color} />
                <Text className="text-base font-normal">Choose icon</Text>
              </View>
            </AccordionTrigger>
            <AccordionContent>
              <View
                role="radiogroup"
                aria-label="Icon"
                className="flex-row flex-wrap justify-center gap-2 px-4 pt-1"
              >
                {LIST_ICON_OPTIONS.map(({ key, name }) => (
                  <Pressable
                    key={key}
                    role="radio"
                    aria-checked={name === icon}
                    accessibilityLabel={name.replace('.fill', '').replaceAll('.', ' ')}
                    className="rounded-xl active:opacity-60"
                    onPress={() => update({ icon: name })}
                  >
                    <ListBadge large icon={name} color={name === icon ? color : undefined} />
                  </Pressable>
                ))}
              </View>
            </AccordionContent>
          </AccordionItem>
        </Accordion>
      </ListSection>
    </>
  )
}

const renderBook = ({ title, authors: [author] }: EntryBook) => (
  <View className="ms-1 flex-1 py-2">
    <Text numberOfLines={1}>{title}</Text>
    {author && (
      <Text variant="muted" numberOfLines={1} className="text-sm">
        {author.name}
      </Text>
    )}
  </View>
)

export function ManualBookOrder({ listUuid, books }: { listUuid: string; books: readonly EntryBook[] }) {
  const [reorderBooks] = useReorderBooksInListMutation()
  const [order, reorder] = useLocalOrder(books, async (orderedBookUuids) => {
    const { error } = await reorderBooks({ listUuid, orderedBookUuids })
    if (error) logger.error('Failed to reorder list books', error)
    return !error
  })
  if (!order.length)
    return (
      <ListRow disabled title="No books in this list" subtitle="Add books to this list to arrange them" />
    )
  return (
    <ReorderableList
      items={order}
      keyOf={({ uuid }) => uuid}
      labelOf={({ title }) => title}
      renderItem={renderBook}
      onReorder={(dropped) => void reorder(dropped)}
    />
  )
}
