import { useWindowDimensions } from 'react-native'
import { MusicScreen } from '#app/features/music/music-screen.tsx'
import { PlayerSheet } from './player-sheet.tsx'

const WINDOW_SHARE = 0.7

export function MusicSheet() {
  const { height } = useWindowDimensions()
  return (
    <PlayerSheet title="Music" maxHeight={Math.round(height * WINDOW_SHARE)}>
      <MusicScreen />
    </PlayerSheet>
  )
}
