import { Stack, useRouter } from 'expo-router'
import { createElement, useEffect, useRef, useState, type ReactNode } from 'react'
import { Pressable, ScrollView, View } from 'react-native'
import { getReadaloudClip, resolveVoduroLocatorForClip } from '#app/core/clips.ts'
import type { Locator } from '#app/core/locator.ts'
import type { PublicationManifest } from '#app/core/manifests.ts'
import { parseLocalizedString } from '#app/core/publication-metadata.ts'
import {
  getNextFragment,
  getPreviousFragment,
  locateLink,
  openPublication,
  Storyteller,
} from '#app/core/storyteller.ts'
import { tracksOf } from '#app/player/bench-tracks.ts'
import { BottomSheet } from '#app/ui/bottom-sheet.tsx'
import { FilterChip } from '#app/ui/filter-chip.tsx'
import { Icon } from '#app/ui/icon.tsx'
import { Text } from '#app/ui/text.tsx'
import type { TrueSheetHandle } from '#app/ui/true-sheet.tsx'
import { EPUBView, type EPUBViewHandle } from './epub-view.tsx'

/** Each choice stands in the address, so that a script or a link can ask for it. */
const choices = {
  page: ['White', 'Sepia', 'Dark', 'Black'],
  font: ['Literata', 'Rozove', 'Ravurozur', 'OpenDyslexic'],
  scale: ['0.7', '1.1', '1.5', '2'],
  align: ['justify', 'left'],
  columns: ['auto', '1', '2'],
}
const themes: Record<string, { foreground: string; background: string }> = {
  White: { foreground: '#1c1c1e', background: '#ffffff' },
  Sepia: { foreground: '#4b3a28', background: '#f4ecd8' },
  Dark: { foreground: '#dee2e6', background: '#212529' },
  Black: { foreground: '#f1f3f5', background: '#000000' },
}
export type Choices = { [K in keyof typeof choices]?: string }

type Contents = PublicationManifest['toc']
const flat = (entries: Contents, depth = 0): (Contents[number] & { depth: number })[] =>
  entries.flatMap((entry) => [{ ...entry, depth }, ...flat(entry.children ?? [], depth + 1)])

const isSamePlace = (a: Locator, b: Locator) =>
  a.href === b.href && a.locations?.position === b.locations?.position

/** The narration of the book, when it has one: its sentence as a place in the text. */
function useNarration(folder: string, manifest: PublicationManifest | undefined) {
  const [isPlaying, setPlaying] = useState(false)
  const [spoken, setSpoken] = useState<Locator | null>(null)
  const isNarrated = Boolean(manifest?.readingOrder.some(({ properties }) => properties?.mediaOverlay))
  useEffect(() => {
    if (!isNarrated) return
    void tracksOf(folder).then(Storyteller.loadTracks)
    const listening = [
      Storyteller.addListener('isPlayingChanged', (now) => setPlaying(now.isPlaying)),
      Storyteller.addListener(
        'clipChanged',
        (clip) => void resolveVoduroLocatorForClip(folder, clip).then(setSpoken),
      ),
    ]
    return () => {
      listening.forEach((one) => one.remove())
      void Storyteller.pause()
    }
  }, [folder, isNarrated])
  const step = async (find: typeof getNextFragment) => {
    const sentence = spoken && (await find(folder, spoken))
    const clip = sentence && (await getReadaloudClip(folder, sentence.locator))
    if (clip) await Storyteller.seekTo(clip.relativeUrl, clip.start)
  }
  return {
    isNarrated,
    isPlaying,
    spoken,
    toggle: () => void (isPlaying ? Storyteller.pause() : Storyteller.play(true)),
    next: () => void step(getNextFragment),
    previous: () => void step(getPreviousFragment),
  }
}

/** An opened book with all that the reader view offers, on the barest of screens. */
export function BenchReader({ folder, chosen }: { folder: string; chosen: Choices }) {
  const router = useRouter()
  const view = useRef<EPUBViewHandle>(null)
  const [manifest, setManifest] = useState<PublicationManifest>()
  const [place, setPlace] = useState<Locator>()
  const [target, setTarget] = useState<Locator | null>(null)
  const [backTo, setBackTo] = useState<Locator>()
  const [bookmarks, setBookmarks] = useState<Locator[]>([])
  const [menus, setMenus] = useState(false)
  const [panel, setPanel] = useState<'contents' | 'bookmarks' | 'text' | null>(null)
  const [note, setNote] = useState('')
  const [said, setSaid] = useState('')
  const narration = useNarration(folder, manifest)
  const follows = narration.isPlaying && narration.spoken !== null

  useEffect(() => {
    openPublication(folder, folder).then(setManifest, (error: Error) => setSaid(error.message))
    const keys = Storyteller.addListener('storyteller:keydown', ({ keyCode }) =>
      keyCode === 92 ? view.current?.goBackward() : view.current?.goForward(),
    )
    return () => keys.remove()
  }, [folder])

  const arrived = (next: Locator) => {
    const pages = (next.locations?.position ?? 0) - (place?.locations?.position ?? 0)
    // further than a turned page: a link was followed
    if (place && !follows && Math.abs(pages) > 2) setBackTo(place)
    setPlace(next)
  }
  const goTo = (locator: Locator | null) => {
    setPanel(null)
    setMenus(false)
    if (locator) setTarget({ ...locator })
  }
  const marked = place && bookmarks.find((bookmark) => isSamePlace(bookmark, place))
  const toggleBookmark = () =>
    place && setBookmarks(marked ? bookmarks.filter((one) => one !== marked) : [...bookmarks, place])

  const theme = themes[chosen.page ?? 'White']!
  const { position, totalProgression = 0 } = place?.locations ?? {}
  const { title = '', author = [] } = manifest?.metadata ?? {}
  return (
    <View className="flex-1" style={{ backgroundColor: theme.background }}>
      <Stack.Screen options={{ headerShown: false }} />
      {manifest && (
        <EPUBView
          ref={view}
          bookUuid={folder}
          locator={follows ? narration.spoken : target}
          isPlaying={follows}
          bookmarks={bookmarks}
          colorTheme={theme}
          fontFamily={chosen.font}
          fontScale={Number(chosen.scale ?? 1.1)}
          textAlign={chosen.align === 'left' ? 'left' : 'justify'}
          columnCount={chosen.columns}
          onLocatorChange={arrived}
          onMiddleTouch={() => setMenus(!menus)}
          onSelection={(selection) => setSaid('cleared' in selection ? '' : 'Text is selected')}
          onShowFootnote={({ content }) => setNote(content)}
          onEndOfBookReached={() => setSaid('The end')}
        />
      )}
      <Text
        numberOfLines={1}
        className="absolute inset-x-10 bottom-1 text-center text-xs"
        style={{ color: theme.foreground, opacity: 0.7, pointerEvents: 'none' }}
      >
        {said || (place && `Page ${position} · ${Math.round(totalProgression * 100)}%`)}
      </Text>
      {menus && (
        <View className="bg-card absolute inset-x-0 top-0 gap-2 p-3 shadow-lg">
          <Text variant="h4">{parseLocalizedString(title)}</Text>
          <Text variant="muted">{author.map(({ name }) => parseLocalizedString(name)).join(', ')}</Text>
          <View className="flex-row flex-wrap">
            <Tool icon="list.bullet" label="Contents" onPress={() => setPanel('contents')} />
            <Tool
              icon={marked ? 'bookmark.fill' : 'bookmark'}
              label={marked ? 'Remove bookmark' : 'Add bookmark'}
              onPress={toggleBookmark}
            />
            <Tool icon="bookmark.circle" label="Bookmarks" onPress={() => setPanel('bookmarks')} />
            <Tool icon="textformat.size" label="Text" onPress={() => setPanel('text')} />
          </View>
        </View>
      )}
      <View className="absolute inset-x-0 bottom-6 flex-row justify-center gap-2" pointerEvents="box-none">
        {backTo && (
          <FilterChip
            label={`Back to page ${backTo.locations?.position ?? ''}`}
            selected={false}
            onPress={() => {
              goTo(backTo)
              setBackTo(undefined)
            }}
          />
        )}
        {narration.isNarrated && (menus || narration.isPlaying) && (
          <View className="bg-card flex-row rounded-full shadow-lg">
            <Tool icon="backward.fill" label="Previous sentence" onPress={narration.previous} />
            <Tool
              icon={narration.isPlaying ? 'pause.fill' : 'play.fill'}
              label={narration.isPlaying ? 'Pause' : 'Play'}
              onPress={() => {
                setMenus(false)
                narration.toggle()
              }}
            />
            <Tool icon="forward.fill" label="Next sentence" onPress={narration.next} />
          </View>
        )}
      </View>
      {panel === 'contents' && (
        <Panel title="Contents" onClose={() => setPanel(null)}>
          {flat(manifest?.toc ?? []).map(({ title: entry, href, depth }, index) => (
            <Entry
              key={index}
              title={entry}
              depth={depth}
              onPress={href ? () => void locateLink(folder, { href }).then(goTo) : undefined}
            />
          ))}
        </Panel>
      )}
      {panel === 'bookmarks' && (
        <Panel title="Bookmarks" onClose={() => setPanel(null)}>
          {bookmarks.map((bookmark, index) => (
            <Entry
              key={index}
              title={`Page ${bookmark.locations?.position}: ${bookmark.title ?? bookmark.href}`}
              onPress={() => goTo(bookmark)}
            />
          ))}
        </Panel>
      )}
      {panel === 'text' && (
        <Panel title="Text" onClose={() => setPanel(null)}>
          {Object.entries(choices).map(([name, options]) => (
            <View key={name} className="flex-row flex-wrap gap-1.5 pt-3">
              {options.map((option) => (
                <FilterChip
                  key={option}
                  label={option}
                  selected={chosen[name as keyof typeof choices] === option}
                  onPress={() => router.setParams({ [name]: option })}
                />
              ))}
            </View>
          ))}
        </Panel>
      )}
      {note !== '' && (
        <Panel title="Note" onClose={() => setNote('')}>
          {/* cleaned along with its chapter */}
          {createElement('div', { dangerouslySetInnerHTML: { __html: note }, dir: 'auto' })}
        </Panel>
      )}
    </View>
  )
}

const Tool = ({ icon, label, onPress }: { icon: string; label: string; onPress: () => void }) => (
  <Pressable
    role="button"
    accessibilityLabel={label}
    onPress={onPress}
    className="size-11 items-center justify-center active:opacity-60"
  >
    <Icon name={icon} size={22} />
  </Pressable>
)

const Entry = ({ title, depth = 0, onPress }: { title: string; depth?: number; onPress?: () => void }) => (
  <Pressable
    role={onPress && 'link'}
    disabled={!onPress}
    onPress={onPress}
    className="min-h-11 justify-center active:opacity-60"
    style={{ paddingStart: depth * 20 }}
  >
    <Text className={onPress ? '' : 'text-muted-foreground'}>{title}</Text>
  </Pressable>
)

function Panel({ title, onClose, children }: { title: string; onClose: () => void; children: ReactNode }) {
  const sheet = useRef<TrueSheetHandle>(null)
  useEffect(() => sheet.current?.present(), [])
  return (
    <BottomSheet ref={sheet} detents={['auto']} onDidDismiss={onClose}>
      <ScrollView className="max-h-140" contentContainerClassName="p-5">
        <Text variant="h4" role="heading">
          {title}
        </Text>
        {children}
      </ScrollView>
    </BottomSheet>
  )
}
