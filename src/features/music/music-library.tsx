import { ActivityIndicator } from 'react-native'
import type { MusicSourceAdapter, SourceTrack } from '#app/lib/music/records.ts'
import { musicPlayer } from '#app/platform/music-player.ts'
import type { MusicPlayerState } from '#app/platform/player/music-player.ts'
import { AndroidSearchField } from '#app/ui/controls/search-field.tsx'
import { ItemSection, MusicError, MusicNavigationRow, MusicNote, TrackSection } from './rows.tsx'
import { type OwnMusic, useOwnMusic } from './use-own-music.ts'

const UP_NEXT_LIMIT = 8

function Lists({ music, state: { queue, index } }: { music: OwnMusic; state: MusicPlayerState }) {
  const { results, browse } = music
  const actions = { onOpen: music.open, onPlay: music.playItem }
  const songs = (title: string, tracks: readonly SourceTrack[]) => (
    <TrackSection
      title={title}
      tracks={tracks}
      currentId={queue[index]?.id}
      onPlay={(at) => music.playTracks(tracks, at)}
    />
  )

  if (music.isSearching) {
    if (!results) return null
    if (Object.values(results).every((list) => !list.length)) return <MusicNote>Nothing found.</MusicNote>
    return (
      <>
        {results.tracks.length > 0 && songs('Songs', results.tracks)}
        <ItemSection title="Albums" items={results.albums} {...actions} />
        <ItemSection title="Artists" items={results.artists} {...actions} />
        <ItemSection title="Playlists" items={results.playlists} {...actions} />
      </>
    )
  }
  if (browse.kind !== 'home')
    return (
      <>
        <MusicNavigationRow title="Back" icon="chevron.left" endIcon={null} onPress={music.goHome} />
        {browse.kind === 'tracks' ? (
          songs(browse.title, browse.tracks)
        ) : (
          <ItemSection title={browse.title} items={browse.items} {...actions} />
        )}
      </>
    )
  const upNext = queue.slice(index + 1, index + 1 + UP_NEXT_LIMIT)
  return (
    <>
      {upNext.length > 0 && (
        <TrackSection
          title="Up next"
          tracks={upNext}
          onPlay={(at) => musicPlayer.musicSourceSkipTo(index + 1 + at)}
        />
      )}
      <MusicNavigationRow title="Artists" icon="music.mic" onPress={music.openArtists} />
      <ItemSection title="Playlists" items={music.playlists} {...actions} />
    </>
  )
}

type Props = { adapter: MusicSourceAdapter; sourceLabel: string; state: MusicPlayerState }

/** The search field, and the lists under it. */
export function MusicLibrary({ adapter, sourceLabel, state }: Props) {
  const music = useOwnMusic(adapter)
  return (
    <>
      <AndroidSearchField
        className="bg-secondary mx-0 h-11"
        placeholder={`Search ${sourceLabel}`}
        value={music.text}
        onChangeText={music.setText}
      />
      <MusicError text={music.error} />
      {music.busy && <ActivityIndicator accessibilityLabel="Loading" />}
      <Lists music={music} state={state} />
    </>
  )
}
