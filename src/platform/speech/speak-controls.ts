import { borrowControls } from '#app/platform/player/media-controls.ts'
import type { NowPlayingCard } from './voices.ts'

/** Browsers take anything shorter than five seconds for a sound effect. */
const SILENCE_SECONDS = 10
const SAMPLE_RATE = 8000

/** 16-bit mono. */
function silentWav(): Blob {
  const bytes = SILENCE_SECONDS * SAMPLE_RATE * 2
  const format = [Uint16Array.of(1, 1), Uint32Array.of(SAMPLE_RATE, SAMPLE_RATE * 2), Uint16Array.of(2, 16)]
  const header = ['RIFF', Uint32Array.of(36 + bytes), 'WAVEfmt ', Uint32Array.of(16), ...format, 'data']
  return new Blob([...header, Uint32Array.of(bytes), new Uint8Array(bytes)], { type: 'audio/wav' })
}

/**
 * Makes the media keys and the system's controls steer a reading. A browser offers them only to a page in which a
 * media element plays, which neither Web Audio nor its own voices are: so silence plays along.
 */
export function takeMediaKeys(
  { title, author }: NowPlayingCard,
  { setPlaying, skip }: { setPlaying: (playing: boolean) => void; skip: (sentences: number) => void },
) {
  const borrowed = borrowControls(
    { title, artist: author ?? '' },
    {
      play: () => setPlaying(true),
      pause: () => setPlaying(false),
      stop: () => setPlaying(false),
      seekbackward: () => skip(-1),
      previoustrack: () => skip(-1),
      seekforward: () => skip(1),
      nexttrack: () => skip(1),
    },
  )
  const address = URL.createObjectURL(silentWav())
  const silence = Object.assign(new Audio(), { src: address, loop: true })
  function showPlaying(playing: boolean): void {
    borrowed.showPlaying(playing)
    // without the silence the book is still read
    if (playing) silence.play().catch(() => {})
    else silence.pause()
  }
  showPlaying(true)
  return {
    showPlaying,
    release(): void {
      silence.removeAttribute('src')
      silence.load()
      URL.revokeObjectURL(address)
      borrowed.release()
    },
  }
}
