import { createElement, useEffect, useRef, type ReactNode } from 'react'
import { Pressable, ScrollView, View } from 'react-native'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { PublicationManifest } from '#app/lib/publication/manifests.ts'
import { FilterChip } from '#app/ui/controls/filter-chip.tsx'
import { Text } from '#app/ui/text.tsx'
import { TrueSheet, useSheetSurfaceProps, type TrueSheetHandle } from '#app/ui/sheets/true-sheet.tsx'
import { choices, type Choice } from './choices.ts'
import { flat, type ContentsEntry } from './places.ts'
import { optionalKinds, type OptionalKind } from './steps.ts'

function Panel({ title, onClose, children }: { title: string; onClose: () => void; children: ReactNode }) {
  const sheet = useRef<TrueSheetHandle>(null)
  useEffect(() => sheet.current?.present(), [])
  return (
    <TrueSheet
      ref={sheet}
      label={title}
      detents={['auto']}
      grabber
      onDidDismiss={onClose}
      {...useSheetSurfaceProps()}
    >
      <ScrollView className="max-h-140 outline-none" contentContainerClassName="px-5 pb-6">
        <Text variant="h4" role="heading">
          {title}
        </Text>
        {children}
      </ScrollView>
    </TrueSheet>
  )
}

const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <View className="pt-4">
    <Text role="heading" className="pb-1 text-sm font-semibold">
      {title}
    </Text>
    {children}
  </View>
)

const Entry = ({
  title,
  depth = 0,
  here = false,
  onPress,
}: {
  title: string
  depth?: number
  here?: boolean
  onPress?: () => void
}) => (
  <Pressable
    role={onPress && 'button'}
    disabled={!onPress}
    onPress={onPress}
    className="min-h-11 justify-center py-1.5 active:opacity-60"
    style={{ paddingStart: depth * 20 }}
    {...(here && { 'aria-current': 'location' })}
  >
    <Text className={here ? 'font-semibold' : onPress ? '' : 'text-muted-foreground'} {...{ dir: 'auto' }}>
      {title}
    </Text>
  </Pressable>
)

const Chips = ({ children }: { children: ReactNode }) => (
  <View className="flex-row flex-wrap gap-x-2 gap-y-3 pt-1">{children}</View>
)

type Follow = (href: string) => void
const Entries = ({
  entries,
  place,
  onFollow,
}: {
  entries: ContentsEntry[]
  place?: Locator
  onFollow: Follow
}) => {
  const all = flat(entries)
  const here = all.findIndex(({ href }) => place && href?.split('#')[0] === place.href)
  return all.map(({ title, href, depth }, index) => (
    <Entry
      key={index}
      title={title}
      depth={depth}
      here={index === here}
      onPress={href ? () => onFollow(href) : undefined}
    />
  ))
}

export function ContentsPanel({
  manifest: { toc, landmarks, otherLists = [], pageList },
  place,
  onFollow,
  onClose,
}: {
  manifest: PublicationManifest
  place?: Locator
  onFollow: Follow
  onClose: () => void
}) {
  return (
    <Panel title="Contents" onClose={onClose}>
      {toc.length > 0 ? (
        <Entries entries={toc} place={place} onFollow={onFollow} />
      ) : (
        <Text variant="muted">This book has no table of contents.</Text>
      )}
      {landmarks && (
        <Section title="Main parts">
          <Entries entries={landmarks} onFollow={onFollow} />
        </Section>
      )}
      {otherLists.map(({ title = 'More', entries }, index) => (
        <Section key={index} title={title}>
          <Entries entries={entries} onFollow={onFollow} />
        </Section>
      ))}
      {pageList && (
        <Section title="Pages of the printed book">
          <Chips>
            {flat(pageList).map(({ title, href }, index) => (
              <FilterChip key={index} label={title} selected={false} onPress={() => href && onFollow(href)} />
            ))}
          </Chips>
        </Section>
      )}
    </Panel>
  )
}

export const BookmarksPanel = ({
  bookmarks,
  onGo,
  onClose,
}: {
  bookmarks: Locator[]
  onGo: (bookmark: Locator) => void
  onClose: () => void
}) => (
  <Panel title="Bookmarks" onClose={onClose}>
    {bookmarks.length === 0 && <Text variant="muted">Pages that you mark are kept here.</Text>}
    {bookmarks.map((bookmark, index) => (
      <Entry
        key={index}
        title={[`Page ${bookmark.locations?.position}`, bookmark.title].filter(Boolean).join(': ')}
        onPress={() => onGo(bookmark)}
      />
    ))}
  </Panel>
)

export const TextPanel = ({
  chosen,
  onChoose,
  onClose,
}: {
  chosen: Record<Choice, string>
  onChoose: (name: Choice, value: string) => void
  onClose: () => void
}) => (
  <Panel title="Text" onClose={onClose}>
    {(Object.keys(choices) as Choice[]).map((name) => (
      <Section key={name} title={choices[name].title}>
        <Chips>
          {choices[name].options.map(([value, label]) => (
            <FilterChip
              key={value}
              label={label}
              selected={chosen[name] === value}
              onPress={() => onChoose(name, value)}
            />
          ))}
        </Chips>
      </Section>
    ))}
  </Panel>
)

/** What the voice may pass over, where the book has such. */
export const SkippingChips = ({
  kinds,
  skipped,
  onChange,
}: {
  kinds: OptionalKind[]
  skipped: OptionalKind[]
  onChange: (skipped: OptionalKind[]) => void
}) =>
  kinds.map((kind) => (
    <FilterChip
      key={kind}
      label={`Skip ${kind}`}
      selected={skipped.includes(kind)}
      onPress={() =>
        onChange(skipped.includes(kind) ? skipped.filter((one) => one !== kind) : [...skipped, kind])
      }
    />
  ))
export const kindsSkipped = (skipped: OptionalKind[]): string[] =>
  skipped.flatMap((kind) => optionalKinds[kind])

export const NotePanel = ({ content, onClose }: { content: string; onClose: () => void }) => (
  <Panel title="Note" onClose={onClose}>
    {/* cleaned along with its chapter */}
    {createElement('div', {
      className: 'text-foreground font-sans text-base',
      dangerouslySetInnerHTML: { __html: content },
      dir: 'auto',
    })}
  </Panel>
)
