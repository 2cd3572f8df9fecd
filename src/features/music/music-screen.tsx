import { useCallback, useState, useSyncExternalStore } from 'react'
import { ActivityIndicator, View } from 'react-native'
import type { GlobalPreferences } from '#app/core/preferences/default-preferences.ts'
import { useSettings } from '#app/features/settings/use-settings.ts'
import { detailLine, type MusicSourceKind } from '#app/lib/music/records.ts'
import { musicPlayer } from '#app/platform/music-player.ts'
import type { MusicPlayerState } from '#app/platform/player/music-player.ts'
import { HAS_MUSIC } from '#app/platform/system.ts'
import { clearNavidromeCredentials } from '#app/services/subsonic/credentials.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import { useUpdateGlobalPreferenceMutation } from '#app/store/preference-endpoints.ts'
import { useHapticsSetting } from '#app/ui/controls/haptics.ts'
import { IconButton } from '#app/ui/controls/icon-button.tsx'
import { NativeSegmentedControl } from '#app/ui/controls/segmented-control.tsx'
import { ActionMenu } from '#app/ui/menus/action-menu.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { GlassCard } from '#app/ui/theme/glass.tsx'
import { connectSource, type MusicAccount, SOURCE_LABELS } from './connect.ts'
import { MusicLevelsCard } from './levels-card.tsx'
import { MusicLibrary } from './music-library.tsx'
import { MusicArtwork, MusicError, MusicNote, TwoLines } from './rows.tsx'
import { NavidromeSignIn, PlexLibraryPicker } from './setup.tsx'
import { musicErrorText, useAnswer } from './use-answer.ts'

const SOURCES = (['plex', 'navidrome'] as const).map((value) => ({ value, label: SOURCE_LABELS[value] }))

function NowPlaying({ state: { status, queue, index, failure } }: { state: MusicPlayerState }) {
  const { selectionAsync } = useHapticsSetting()
  const track = queue[index]
  const toggle =
    status === 'playing' || status === 'loading'
      ? { label: 'Pause music', icon: 'pause.fill', act: musicPlayer.musicSourcePause }
      : { label: 'Play music', icon: 'play.fill', act: musicPlayer.musicSourcePlay }
  const buttons = [
    { label: 'Previous song', icon: 'backward.fill', act: musicPlayer.musicSourcePrevious, enabled: !!track },
    { ...toggle, enabled: !!track },
    {
      label: 'Next song',
      icon: 'forward.fill',
      act: musicPlayer.musicSourceNext,
      enabled: index + 1 < queue.length,
    },
  ]
  return (
    <GlassCard className="gap-2 rounded-2xl p-3">
      <View className="flex-row items-center gap-3">
        <MusicArtwork url={track?.artworkUrl} size={56} />
        <TwoLines
          title={track?.title ?? 'Nothing playing'}
          detail={track ? detailLine(track.artist, track.album) : 'Pick a playlist, an album or a song'}
        />
      </View>
      <View className="flex-row justify-center gap-6">
        {buttons.map(({ label, icon, act, enabled }, at) => (
          <IconButton
            key={at}
            icon={icon}
            iconSize={20}
            variant="secondary"
            className="rounded-full"
            accessibilityLabel={label}
            disabled={!enabled}
            onPress={() => {
              void selectionAsync()
              act()
            }}
          />
        ))}
      </View>
      <MusicError text={failure} />
    </GlassCard>
  )
}

type PaneProps = {
  source: MusicSourceKind
  preferences: GlobalPreferences
  formerAccount: MusicAccount | undefined
  onReconnect: (formerAccount?: MusicAccount) => void
}

function OwnMusicPane({ source, preferences, formerAccount, onReconnect }: PaneProps) {
  const dispatch = useAppDispatch()
  const [update] = useUpdateGlobalPreferenceMutation()
  const state = useSyncExternalStore(musicPlayer.onMusicState, musicPlayer.getMusicState)
  const library = preferences.musicPlexLibrary
  const {
    data: connection,
    busy,
    error,
  } = useAnswer(useCallback(() => connectSource(source, library, dispatch), [source, library, dispatch]))
  const [isChangingLibrary, setIsChangingLibrary] = useState(false)
  const [signOutError, setSignOutError] = useState<string>()

  function signOut() {
    musicPlayer.musicSourceStop()
    clearNavidromeCredentials().then(
      () => onReconnect(connection?.account),
      (failure: unknown) => setSignOutError(musicErrorText(failure)),
    )
  }

  if (busy) return <ActivityIndicator accessibilityLabel="Loading" />
  if (!connection || isChangingLibrary)
    return (
      <>
        {state.queue.length > 0 && <NowPlaying state={state} />}
        <MusicError text={error} />
        {source === 'navidrome' ? (
          <NavidromeSignIn account={formerAccount} onSignedIn={() => onReconnect()} />
        ) : (
          <PlexLibraryPicker
            selected={library}
            onSelect={(value) => {
              setIsChangingLibrary(false)
              void update({ name: 'musicPlexLibrary', value })
            }}
          />
        )}
      </>
    )
  return (
    <>
      <View className="-my-2 flex-row items-center">
        <Text variant="muted" numberOfLines={1} className="flex-1">
          {connection.label}
        </Text>
        <ActionMenu
          label={`${SOURCE_LABELS[source]} options`}
          actions={[
            source === 'plex'
              ? { title: 'Change Library', run: () => setIsChangingLibrary(true) }
              : { title: 'Sign Out', destructive: true, run: signOut },
            state.queue.length > 0 && { title: 'Stop Music', run: () => musicPlayer.musicSourceStop() },
          ]}
        />
      </View>
      <MusicError text={signOutError} />
      <NowPlaying state={state} />
      <MusicLevelsCard preferences={preferences} state={state} />
      <MusicLibrary adapter={connection.adapter} sourceLabel={SOURCE_LABELS[source]} state={state} />
    </>
  )
}

/** The content of the player's music sheet. */
export function MusicScreen() {
  const { preferences, update } = useSettings()
  const [{ connects, formerAccount }, setConnects] = useState<{
    connects: number
    formerAccount?: MusicAccount
  }>({ connects: 0 })
  const source = preferences.musicSource === 'navidrome' ? 'navidrome' : 'plex'
  return (
    <>
      <NativeSegmentedControl
        fill
        accessibilityLabel="Music source"
        accessibilityHint={`Choose ${SOURCES.map(({ label }) => label).join(', ')}`}
        options={SOURCES}
        value={source}
        onChange={(value) => value !== source && void update({ name: 'musicSource', value })}
      />
      {HAS_MUSIC ? (
        <OwnMusicPane
          key={`${source}:${connects}`}
          source={source}
          preferences={preferences}
          formerAccount={formerAccount}
          onReconnect={(former) => setConnects({ connects: connects + 1, formerAccount: former })}
        />
      ) : (
        <MusicNote>{`${SOURCE_LABELS[source]} music plays on iPhone and iPad.`}</MusicNote>
      )}
    </>
  )
}
