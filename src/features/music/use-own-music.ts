import { useMemo, useRef, useState } from 'react'
import type { MusicSourceAdapter, SourceItem, SourceTrack } from '#app/lib/music/records.ts'
import { musicPlayer } from '#app/platform/music-player.ts'
import { musicErrorText, useAnswer } from './use-answer.ts'

const SEARCH_DELAY_MS = 350

type MusicBrowse =
  | { kind: 'home' }
  | { kind: 'items'; title: string; items: SourceItem[] }
  | { kind: 'tracks'; title: string; tracks: SourceTrack[] }

/** Returns what the music sheet needs to browse, search and play the music of a connected source. */
export function useOwnMusic(adapter: MusicSourceAdapter) {
  const [text, setText] = useState('')
  const [browse, setBrowse] = useState<MusicBrowse>({ kind: 'home' })
  const [request, setRequest] = useState<{ busy?: boolean; error?: string }>({})
  const latest = useRef(0)
  const query = text.trim()
  const playlists = useAnswer(adapter.playlists)
  const search = useAnswer(
    useMemo(() => (query ? () => adapter.search(query) : null), [adapter, query]),
    SEARCH_DELAY_MS,
  )

  /** Only the latest tap counts, whichever answer arrives first. */
  async function run<Data>(load: () => Promise<Data> | Data, apply: (data: Data) => unknown) {
    const mine = ++latest.current
    setRequest({ busy: true })
    try {
      const data = await load()
      if (mine === latest.current) await apply(data)
      if (mine === latest.current) setRequest({})
    } catch (error) {
      if (mine === latest.current) setRequest({ error: musicErrorText(error) })
    }
  }

  function play(tracks: readonly SourceTrack[], index = 0) {
    if (!tracks.length) throw new Error('Nothing to play there.')
    return musicPlayer.musicSourceSetQueue(tracks, index)
  }
  function show(next: MusicBrowse) {
    setBrowse(next)
    // Otherwise the search results would cover what was opened from them
    setText('')
  }

  return {
    text,
    setText: (typed: string) => {
      setText(typed)
      // An earlier tap's error would hide that of the search
      setRequest(({ busy }) => ({ busy }))
    },
    isSearching: query !== '',
    results: search.data,
    playlists: playlists.data ?? [],
    browse,
    busy: request.busy === true || search.busy,
    error: request.error ?? (query ? search.error : playlists.error),
    playTracks: (tracks: readonly SourceTrack[], index: number) =>
      void run(
        () => tracks,
        () => play(tracks, index),
      ),
    playItem: (item: SourceItem) => void run(() => adapter.tracks(item), play),
    open: (item: SourceItem) => {
      const { kind, id, title } = item
      if (kind === 'artist')
        void run(
          () => adapter.artistAlbums(id),
          (items) => show({ kind: 'items', title, items }),
        )
      else
        void run(
          () => adapter.tracks(item),
          (tracks) => show({ kind: 'tracks', title, tracks }),
        )
    },
    openArtists: () => void run(adapter.artists, (items) => show({ kind: 'items', title: 'Artists', items })),
    goHome: () => void run(() => ({ kind: 'home' }) as const, show),
  }
}
export type OwnMusic = ReturnType<typeof useOwnMusic>
