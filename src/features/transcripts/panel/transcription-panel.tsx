import { LegendList, type LegendListRef } from '@legendapp/list/react-native'
import { clamp } from 'es-toolkit/math'
import { useCallback, useEffect, useRef } from 'react'
import { ActivityIndicator, Pressable, useWindowDimensions, View } from 'react-native'
import { useReducedMotion } from 'react-native-reanimated'
import { getCurrentTrack } from '#app/features/playback/selectors.ts'
import { usePlaybackPosition } from '#app/features/playback/use-clock.ts'
import { SENTENCE_SEEK_NUDGE } from '#app/features/readalong/linked-seek-rules.ts'
import { trackKeyOf } from '#app/features/transcripts/chunks.ts'
import { transcriptStopCopy } from '#app/features/transcripts/failures.ts'
import {
  heardSentenceIndex,
  isTranscribedAt,
  type TranscriptSentence,
} from '#app/features/transcripts/sentences.ts'
import {
  savedTranscriptMoreWanted,
  selectTranscriptSentences,
  transcriptClosed,
  transcriptOpened,
} from '#app/features/transcripts/slice.ts'
import { modelProgressText, useSpeechModelProgress } from '#app/features/transcripts/speech-model.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import { linkedReadalongNative } from '#app/platform/speech/recognition.ts'
import { playerTrackChanged } from '#app/store/actions.ts'
import { useAppDispatch, useAppSelector } from '#app/store/hooks.ts'
import { BOOK_LIST_FLASH_PROPS, LIST_STYLE } from '#app/ui/lists/list-tuning.ts'
import { Text } from '#app/ui/text/text.tsx'
import { LYRIC_FAR_LINES, useTranscriptPalette } from './look.ts'
import { SentenceRow } from './sentence-row.tsx'

const HEARD_TOP_GAP = 12
const SCROLL_HOLD_MS = 3000

function SentenceList({ track, sentences }: { track: PlayerTrack; sentences: TranscriptSentence[] }) {
  const dispatch = useAppDispatch()
  const { height } = useWindowDimensions()
  const reducedMotion = useReducedMotion()
  const heard = heardSentenceIndex(sentences, usePlaybackPosition())
  const list = useRef<LegendListRef>(null)
  /** The list doesn't follow the narration before this time. */
  const heldUntil = useRef(0)
  function hold() {
    heldUntil.current = Date.now() + SCROLL_HOLD_MS
  }

  useEffect(() => {
    if (heard >= 0 && Date.now() >= heldUntil.current)
      void list.current?.scrollToIndex({
        index: heard,
        animated: !reducedMotion,
        viewPosition: 0,
        viewOffset: HEARD_TOP_GAP,
      })
  }, [heard, reducedMotion])

  const { relativeUri } = track
  const playFrom = useCallback(
    ({ start }: TranscriptSentence) => {
      heldUntil.current = 0
      dispatch(playerTrackChanged({ relativeUri, position: start + SENTENCE_SEEK_NUDGE, plays: true }))
    },
    [dispatch, relativeUri],
  )
  const wantMore = (direction: 'before' | 'after') => () => {
    dispatch(savedTranscriptMoreWanted({ trackKey: trackKeyOf(track.uri), direction }))
  }
  // A browser reports no drags of a list, only wheel and touch events
  const userScrolls: object = { onWheel: hold, onTouchMove: hold }

  return (
    <View className="min-h-0 flex-1" {...userScrolls}>
      <LegendList
        ref={list}
        {...BOOK_LIST_FLASH_PROPS}
        recycleItems={false}
        style={LIST_STYLE}
        contentContainerStyle={{ paddingTop: HEARD_TOP_GAP, paddingBottom: height }}
        showsVerticalScrollIndicator={false}
        data={sentences}
        extraData={heard}
        keyExtractor={({ id }) => id}
        onStartReached={wantMore('before')}
        onEndReached={wantMore('after')}
        renderItem={({ item, index }) => (
          <SentenceRow
            sentence={item}
            distance={heard < 0 ? null : clamp(index - heard, -LYRIC_FAR_LINES, LYRIC_FAR_LINES)}
            onPress={playFrom}
          />
        )}
      />
    </View>
  )
}

function PanelButton({ title, onPress }: { title: string; onPress: () => void }) {
  const palette = useTranscriptPalette()
  return (
    <Pressable role="button" hitSlop={12} onPress={onPress}>
      <Text className="text-sm font-semibold" style={{ color: palette.text }}>
        {title}
      </Text>
    </Pressable>
  )
}

/** Shows what the narrator is saying, laid out like lyrics. Transcription runs as long as this is mounted. */
export function ListenTranscriptionPanel({ audioBookUuid }: { audioBookUuid: string }) {
  const dispatch = useAppDispatch()
  const palette = useTranscriptPalette()
  const track = useAppSelector(getCurrentTrack)
  const sentences = useAppSelector((state) =>
    selectTranscriptSentences(state, track ? trackKeyOf(track.uri) : null),
  )
  const status = useAppSelector(({ transcript }) => transcript.status)
  const stopped = status === 'unavailable' || status === 'failed'
  // After a jump, the sentences of the old position must not look current
  const isHere = isTranscribedAt(sentences, usePlaybackPosition()) || !(stopped || status === 'transcribing')
  const { message, canRetry } = transcriptStopCopy(useAppSelector(({ transcript }) => transcript.reason))
  const download = useSpeechModelProgress()
  const working = download
    ? `Downloading the speech model\n${modelProgressText(download)}`
    : 'Transcribing the minute you are listening to...'
  useEffect(() => {
    dispatch(transcriptOpened({ audioBookUuid }))
    return () => void dispatch(transcriptClosed())
  }, [audioBookUuid, dispatch])

  if (track && sentences.length && isHere) return <SentenceList track={track} sentences={sentences} />
  return (
    <View className="flex-1 items-center justify-center gap-3 px-8">
      {!stopped && <ActivityIndicator aria-hidden color={palette.textSoft} />}
      <Text className="text-center text-sm" style={{ color: palette.textSoft }}>
        {stopped ? message : working}
      </Text>
      {stopped && canRetry && (
        <PanelButton title="Try Again" onPress={() => dispatch(transcriptOpened({ audioBookUuid }))} />
      )}
      {!stopped && download && (
        <PanelButton
          title="Stop Download"
          onPress={() => void linkedReadalongNative?.stopSpeechModelDownload()}
        />
      )}
    </View>
  )
}
