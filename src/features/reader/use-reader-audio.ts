import { skipToken } from '@reduxjs/toolkit/query'
import { TTS_GENERATION_ENABLED } from '#app/core/build-flags.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { useGetBookQuery } from '#app/features/library/book-endpoints.ts'
import { lacksNarration } from '#app/features/narration/queries.ts'
import { playFromHereRequested, selectSpeakHighlight } from '#app/features/narration/speak/slice.ts'
import { getCurrentTrack, getIsPlaying } from '#app/features/playback/selectors.ts'
import { playTargetsFor } from '#app/features/readalong/linked-seek-rules.ts'
import { selectLinkedReadalongHighlight } from '#app/features/readalong/slice.ts'
import { voduroLinkedAudioUuid } from '#app/features/reader/chrome/chrome-rules.ts'
import { isSerial } from '#app/features/serials/serial-kinds.ts'
import { locatorFraction } from '#app/lib/publication/locator-fractions.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { HAS_NARRATION } from '#app/platform/system.ts'
import { bookDoubleTapped } from '#app/store/actions.ts'
import { useAppDispatch, useAppSelector } from '#app/store/hooks.ts'
import type { TextFormat } from './book-context.ts'

export type ReaderAudio = ReturnType<typeof useReaderAudio>

/** Connects the text with audio: what plays with it, which sentence is spoken, and playing from a position. */
export function useReaderAudio({
  book,
  format,
  linkedAudioBookUuid,
  narrationMode,
  latestReported,
}: {
  book: EntryBook
  format: TextFormat
  linkedAudioBookUuid?: string | null
  narrationMode: boolean
  latestReported: () => Locator
}) {
  const dispatch = useAppDispatch()
  const bookUuid = book.uuid
  const playing = useAppSelector(getIsPlaying)
  const currentTrackBookUuid = useAppSelector((state) => getCurrentTrack(state)?.bookUuid ?? null)
  const playsReadaloud = useAppSelector((state) => {
    const track = getCurrentTrack(state)
    return track?.bookUuid === bookUuid && track.format === 'readaloud'
  })
  const syncAudioBookUuid = useAppSelector(({ linkedReadalong: sync }) =>
    sync.status !== 'idle' && sync.ebookBookUuid === bookUuid ? sync.audioBookUuid : null,
  )
  const speakingBookUuid = useAppSelector(({ speak }) => (speak.status === 'idle' ? null : speak.bookUuid))
  const narrated = useAppSelector(
    (state) =>
      selectSpeakHighlight(state, bookUuid) ?? selectLinkedReadalongHighlight(state, bookUuid, playing),
  )
  const isBetweenSentences = useAppSelector(
    ({ playback }) => playback.isPlaying && playback.isBetweenSentences,
  )

  const audioBookUuid = voduroLinkedAudioUuid({
    format,
    mediaAudioBookUuid: linkedAudioBookUuid ?? null,
    syncAudioBookUuid,
    currentTrackBookUuid,
  })
  const { currentData: audiobook } = useGetBookQuery(audioBookUuid ? { uuid: audioBookUuid } : skipToken)
  // The readaloud can also continue to play while the ebook is open
  const ownPlayer =
    playsReadaloud || (format === 'readaloud' && (currentTrackBookUuid ?? bookUuid) === bookUuid)
      ? { book, format: 'readaloud' as const }
      : null
  const linkedPlayer = audiobook ? { book: audiobook, format: 'audiobook' as const } : null

  const speechFailed = useAppSelector(({ speak }) => speak.status === 'error')
  const miniPlayer = speakingBookUuid ? null : (ownPlayer ?? linkedPlayer)

  const targets = playTargetsFor(book, format === 'readaloud' || playsReadaloud || undefined)
  const hasRecording = !!(targets.readaloudUuid ?? targets.audiobookUuid)
  const narration = book.readaloud?.audioManifest
  const isUnfinished = !!narration?.metadata?.unfinished
  const isMissing = ({ href }: Locator) => lacksNarration(narration, href)
  const playFromHere = (locator: Locator) =>
    dispatch(
      playFromHereRequested({
        bookUuid,
        locator,
        fraction: locatorFraction(locator) ?? locatorFraction(latestReported()),
        targets: isMissing(locator) ? { ...targets, readaloudUuid: null } : targets,
      }),
    )

  const speaks = (!hasRecording || isUnfinished) && HAS_NARRATION
  const generateFromHere = async ({ href }: Locator) =>
    (await import('#app/features/narration/requests.ts')).startReadaloudStream(bookUuid, href, dispatch)
  // A readaloud of a server, also one that isn't downloaded, must not be replaced by a generated one
  const generates =
    TTS_GENERATION_ENABLED &&
    speaks &&
    !isSerial(book) &&
    (!book.readaloud || isUnfinished) &&
    book.narrationJob?.status !== 'GENERATING'

  return {
    speaks,
    generateFromHere: generates ? (locator: Locator) => void generateFromHere(locator) : undefined,
    audioBookUuid,
    speakingBookUuid,
    narrated,
    miniPlayer,
    /** The bar stays while the menus are hidden. */
    docked: speechFailed || (narrationMode && miniPlayer !== null),
    isNarrating: !!narrated || (playing && !!ownPlayer),
    isBetweenSentences,
    ownAudioPlaying: playing || speakingBookUuid === bookUuid,
    playFromHere: hasRecording || speaks ? playFromHere : undefined,
    onDoubleTouch: (locator: Locator) => {
      if ((format !== 'readaloud' && hasRecording) || isMissing(locator)) playFromHere(locator)
      else dispatch(bookDoubleTapped({ bookUuid, locator, timestamp: Date.now() }))
      return format === 'readaloud' || hasRecording
    },
  }
}
