import { Pressable, View } from 'react-native'
import { Icon } from '#app/ui/icon.tsx'
import { Text } from '#app/ui/text.tsx'

/** A symbol with its word. `label` says more than the word to those who don't see what stands around it. */
export const Tool = ({
  icon,
  word,
  label = word,
  onPress,
}: {
  icon: string
  word: string
  label?: string
  onPress: () => void
}) => (
  <Pressable
    role="button"
    accessibilityLabel={label}
    onPress={onPress}
    className="hover:bg-secondary/60 min-h-14 min-w-13 shrink items-center gap-1 rounded-xl px-1 py-1.5 active:opacity-60 md:px-2"
  >
    <Icon name={icon} size={22} />
    <Text className="text-center text-xs font-medium">{word}</Text>
  </Pressable>
)

/** For those who can't tap the page: it shows only while it has the focus. */
export const MenuButton = ({ open, onPress }: { open: boolean; onPress: () => void }) => (
  <Pressable
    role="button"
    accessibilityLabel={open ? 'Close menu' : 'Menu'}
    aria-expanded={open}
    onPress={onPress}
    className="bg-foreground pointer-events-none absolute top-2 z-20 min-h-11 justify-center self-center rounded-full px-5 opacity-0 focus:pointer-events-auto focus:opacity-100"
  >
    <Text className="text-background text-sm font-semibold">{open ? 'Close menu' : 'Menu'}</Text>
  </Pressable>
)

type Book = { title: string; people: string[] }
export const BookMenu = ({
  book: { title, people },
  marked,
  onMark,
  onOpen,
  onLeave,
}: {
  book: Book
  marked: boolean
  onMark: () => void
  onOpen: (panel: 'contents' | 'bookmarks' | 'text') => void
  onLeave: () => void
}) => (
  <View className="bg-card absolute inset-x-0 top-0 z-10 shadow-lg">
    <View className="mx-auto w-full max-w-240 gap-2 p-3 md:flex-row md:items-center md:gap-6">
      <View className="min-w-0 px-2 pt-1 md:flex-1">
        <Text variant="h4" role="heading" numberOfLines={2} {...{ dir: 'auto' }}>
          {title}
        </Text>
        {people.map((line) => (
          <Text key={line} variant="muted" numberOfLines={1} className="text-sm" {...{ dir: 'auto' }}>
            {line}
          </Text>
        ))}
      </View>
      <View className="flex-row flex-wrap justify-between md:gap-1">
        <Tool icon="list.bullet" word="Contents" onPress={() => onOpen('contents')} />
        <Tool
          icon={marked ? 'bookmark.slash' : 'bookmark'}
          word={marked ? 'Remove bookmark' : 'Add bookmark'}
          onPress={onMark}
        />
        <Tool icon="rectangle.stack" word="Bookmarks" onPress={() => onOpen('bookmarks')} />
        <Tool icon="textformat.size" word="Text" onPress={() => onOpen('text')} />
        <Tool icon="books.vertical" word="Books" label="Other books" onPress={onLeave} />
      </View>
    </View>
  </View>
)

export const NarrationBar = ({
  isPlaying,
  part,
  onToggle,
  onStep,
  onLeavePart,
}: {
  isPlaying: boolean
  /** The table, list or the like that is being read. */
  part: string | undefined
  onToggle: () => void
  onStep: (by: 1 | -1) => void
  onLeavePart: () => void
}) => (
  <View className="bg-card max-w-full flex-row flex-wrap justify-center gap-x-2 rounded-2xl px-2 shadow-lg">
    <Tool icon="backward.fill" word="Previous" label="Previous sentence" onPress={() => onStep(-1)} />
    <Tool
      icon={isPlaying ? 'pause.fill' : 'play.fill'}
      word={isPlaying ? 'Pause' : 'Play'}
      onPress={onToggle}
    />
    <Tool icon="forward.fill" word="Next" label="Next sentence" onPress={() => onStep(1)} />
    {part && <Tool icon="arrow.right" word={`Leave the ${part}`} onPress={onLeavePart} />}
  </View>
)
