import { skipToken } from '@reduxjs/toolkit/query'
import { isEqual } from 'es-toolkit/predicate'
import { perBookOverride } from '#app/core/preferences/book-preference-groups.ts'
import { defaultPreferences } from '#app/core/preferences/default-preferences.ts'
import { useGetBookQuery } from '#app/features/library/book-endpoints.ts'
import {
  useGetBookPreferencesQuery,
  useGetGlobalPreferencesQuery,
  useUpdateBookPreferenceMutation,
  useUpdateGlobalPreferenceMutation,
} from '#app/store/preference-endpoints.ts'
import { clampSpeed, type EffectiveAudio } from './audio-preferences.ts'

/** Reads and changes the audio settings of one book, of all podcasts, or of all books. */
function useAudioScope({ bookUuid, podcasts = false }: { bookUuid?: string | null; podcasts?: boolean }) {
  const ofBook = bookUuid ? { uuid: bookUuid } : skipToken
  const { data: preferences = defaultPreferences } = useGetGlobalPreferencesQuery()
  const { currentData: bookPreferences } = useGetBookPreferencesQuery(ofBook)
  const { isPodcast } = useGetBookQuery(ofBook, {
    selectFromResult: ({ currentData }) => ({ isPodcast: Boolean(currentData?.podcast) }),
  })
  const [updateGlobal] = useUpdateGlobalPreferenceMutation()
  const [updateBook] = useUpdateBookPreferenceMutation()

  const podcastSettings = preferences.podcasts
  const global = { ...defaultPreferences.audio, ...preferences.audio }
  const base = isPodcast ? { ...global, ...podcastSettings.audio } : global
  const layer = bookUuid ? bookPreferences?.audio : podcasts ? podcastSettings.audio : undefined

  function setAudio(changed: EffectiveAudio) {
    const audio = perBookOverride(base, changed)
    if (bookUuid) void updateBook({ bookUuid, name: 'audio', value: audio })
    else if (podcasts) void updateGlobal({ name: 'podcasts', value: { ...podcastSettings, audio } })
    else void updateGlobal({ name: 'audio', value: changed })
  }

  /** What the scope shows when it changes nothing. */
  const inherited = bookUuid || podcasts ? base : defaultPreferences.audio
  return { audio: { ...base, ...layer }, setAudio, podcastSettings, inherited }
}

export function usePlaybackAudio(bookUuid?: string | null, podcasts = false) {
  const { audio, setAudio, inherited, podcastSettings } = useAudioScope({ bookUuid, podcasts })
  return {
    audioPreferences: audio,
    updateAudio: setAudio,
    isDefault:
      podcasts && !bookUuid ? Object.keys(podcastSettings.audio).length === 0 : isEqual(audio, inherited),
    resetToDefaults: () => setAudio(inherited),
  }
}

export function useSpeedPreference(bookUuid?: string | null) {
  const { audio, setAudio } = useAudioScope({ bookUuid })
  return {
    currentSpeed: audio.speed,
    setSpeed: (speed: number) => setAudio({ ...audio, speed: clampSpeed(speed) }),
  }
}

export function useVoiceBoostPreference(bookUuid?: string | null) {
  const { audio, setAudio } = useAudioScope({ bookUuid })
  return {
    voiceBoost: audio.voiceBoost,
    setVoiceBoost: (voiceBoost: boolean) => setAudio({ ...audio, voiceBoost }),
  }
}
