import { compact } from 'es-toolkit/array'
import { useSyncExternalStore } from 'react'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { BookIndexRow } from '#app/features/deep-view/book-index-row.tsx'
import { getDeepViewQueueSnapshot, subscribeDeepViewQueue } from '#app/features/deep-view/queue/snapshot.ts'
import { formatSessionDuration } from '#app/features/history/labels.ts'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { getCoverProgress } from '#app/features/shelves/book-progress.ts'
import { bookLine, entryOrdinal, relativeDay } from '#app/features/shelves/cards/series-texts.ts'
import { useHomeMarkColors } from '#app/features/shelves/marks.tsx'
import { ProgressRing } from '#app/features/shelves/progress-ring.tsx'
import { countOf } from '#app/lib/text/format.ts'
import { useToday } from '#app/ui/hooks/today.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { audioFootnote, entityPresenceLine, type SeriesEntity } from './entities.ts'
import type { RecapName, RecapPayload } from './recap.ts'
import type { SeriesLectern } from './story.ts'

type Props = { story: SeriesLectern; showSpoilers: boolean; booksByUuid: ReadonlyMap<string, EntryBook> }

const NAMES_OF_EACH_KIND = 8
const INVITATION_TO_INDEX =
  'Index a book to see who and where recur across the series. Deep View reads a downloaded ebook on this device; with no ebook, it can transcribe a downloaded audiobook instead, which is slower and less accurate.'

const entryOf = ({ run }: SeriesLectern, entryUuid: string) =>
  run.entries.find(({ uuid }) => uuid === entryUuid)

function UniverseSection({
  universe: { uuid, name, seriesKeys },
}: {
  universe: NonNullable<SeriesLectern['universe']>
}) {
  const { tabPush } = useTabRouter()
  return (
    <ListSection header="Universe">
      <ListRow
        icon="square.stack.3d.up"
        title={`Part of ${name}`}
        subtitle={`${seriesKeys.length} series`}
        onPress={() => tabPush(`universe/${uuid}?name=${encodeURIComponent(name)}`)}
      />
    </ListSection>
  )
}

const chaptersLine = (chapters: RecapPayload['chapters']): string =>
  compact(chapters.map(({ title }) => title)).join(' · ') ||
  (chapters.length === 1 ? 'The last section you read' : `The last ${chapters.length} sections you read`)

const namesLine = (names: readonly RecapName[]): string =>
  names.map(({ name, returning }) => (returning ? name : `${name} (new)`)).join(', ')

function RecapSection({ story, recap }: Pick<Props, 'story'> & { recap: RecapPayload }) {
  const { scope, chapters, people, places, lastPassage } = recap
  // The book may have got another title since
  const bookTitle = entryOf(story, recap.entryUuid)?.title ?? recap.bookTitle
  return (
    <ListSection header="Previously" testID="series-recap">
      <ListRow
        icon="clock.arrow.circlepath"
        title={scope === 'previous-book' ? `How ${bookTitle} ended` : `Recently in ${bookTitle}`}
        subtitle={chaptersLine(chapters)}
        allowMultilineTitle
        allowMultilineSubtitle
      />
      {people.length > 0 && (
        <ListRow icon="person.2" title="Who" subtitle={namesLine(people)} allowMultilineSubtitle />
      )}
      {places.length > 0 && (
        <ListRow icon="flag.fill" title="Where" subtitle={namesLine(places)} allowMultilineSubtitle />
      )}
      {!!lastPassage && (
        <Text className="text-muted-foreground px-5 py-3 text-[0.9375rem] leading-[1.35] italic">{`"${lastPassage}"`}</Text>
      )}
    </ListSection>
  )
}

function HistorySection({ story, booksByUuid }: Pick<Props, 'story' | 'booksByUuid'>) {
  const { tabPush } = useTabRouter()
  const { accent, track, foreground } = useHomeMarkColors()
  const { summary, books } = story.history
  const lastDay = relativeDay(summary.lastEndedAt, useToday())
  function ringFor(entryUuid: string) {
    const book = booksByUuid.get(entryUuid)
    const progress = book && getCoverProgress(book)
    if (!progress?.showProgressBadge && !progress?.isCompleted) return null
    return (
      <ProgressRing
        percent={progress.progressPercentage}
        completed={progress.isCompleted}
        size={14}
        fontSize={12}
        color={accent}
        trackColor={track}
        textColor={foreground}
      />
    )
  }
  return (
    <ListSection
      header="History"
      testID="series-history"
      footer={
        lastDay
          ? `${countOf(summary.sessionCount, 'session')} over ${countOf(summary.dayCount, 'day')} · last ${lastDay}`
          : undefined
      }
    >
      <ListRow
        icon="clock.fill"
        title={`${formatSessionDuration(summary.totalSeconds)} in this series`}
        subtitle={`Across ${countOf(books.length, 'book')}`}
      />
      {books.map(({ entryUuid, seconds, sessionCount }) => {
        const entry = entryOf(story, entryUuid)
        return (
          entry && (
            <ListRow
              key={entryUuid}
              title={bookLine(entry)}
              subtitle={`${formatSessionDuration(seconds)} · ${countOf(sessionCount, 'session')}`}
              trailing={ringFor(entryUuid)}
              chevron
              onPress={() => tabPush(`book/${entryUuid}`)}
            />
          )
        )
      })}
    </ListSection>
  )
}

function spoilerNote(showSpoilers: boolean, hiddenCount: number): string {
  if (showSpoilers) return 'Showing names from every book, including ones you have not read.'
  return hiddenCount > 0
    ? `${countOf(hiddenCount, 'more name appears', 'more names appear')} later in the series. Show Every Name in the menu shows ${hiddenCount === 1 ? 'it' : 'them'}.`
    : 'Only names from what you have read so far.'
}

function NamesSection({ story, showSpoilers }: Pick<Props, 'story' | 'showSpoilers'>) {
  const queue = useSyncExternalStore(subscribeDeepViewQueue, getDeepViewQueueSnapshot)
  const { entities, hiddenEntityCount, indexedBookCount, bookIndexes } = story
  const names = ['person', 'place'].flatMap((kind) =>
    entities.filter((entity) => entity.kind === kind).slice(0, NAMES_OF_EACH_KIND),
  )
  function volumeOf({ books: [first] }: SeriesEntity) {
    const entry = first && entryOf(story, first.entryUuid)
    return entry && entryOrdinal(entry)
  }
  const isIndexed = names.length > 0 || hiddenEntityCount > 0 || indexedBookCount > 0
  return (
    <ListSection
      header="Characters & Places"
      testID="series-names"
      footer={
        isIndexed
          ? compact([spoilerNote(showSpoilers, hiddenEntityCount), audioFootnote(names)]).join(' ')
          : INVITATION_TO_INDEX
      }
    >
      {names.map((entity) => (
        <ListRow
          key={entity.key}
          icon={entity.kind === 'place' ? 'flag.fill' : 'person.fill'}
          title={entity.name}
          subtitle={entityPresenceLine(entity, volumeOf(entity))}
        />
      ))}
      {!names.length && (
        <ListRow
          icon="person.2"
          title={isIndexed ? 'No names yet in what you have read' : 'No books indexed yet'}
          allowMultilineTitle
        />
      )}
      {bookIndexes.map((plan) => {
        const entry = entryOf(story, plan.entryUuid)
        return entry && <BookIndexRow key={entry.uuid} plan={plan} title={bookLine(entry)} queue={queue} />
      })}
    </ListSection>
  )
}

/** The upper part of a series page: its universe, the recap, the reading history and the names so far. */
export const SeriesLecternHeader = ({ story, showSpoilers, booksByUuid }: Props) => (
  <>
    {story.universe && <UniverseSection universe={story.universe} />}
    {story.recap && <RecapSection story={story} recap={story.recap} />}
    {story.history.summary.sessionCount > 0 && <HistorySection story={story} booksByUuid={booksByUuid} />}
    {story.run.total > 0 && <NamesSection story={story} showSpoilers={showSpoilers} />}
  </>
)
