import { emitNativeEvent as tell } from '#app/platform/bridge/native-events.ts'

let buffering = false
let soon: ReturnType<typeof setTimeout> | undefined

/** Every seek waits for a moment: only what can be felt is told. */
export function setBuffering(now: boolean): void {
  clearTimeout(soon)
  const say = () => {
    if (buffering !== now) tell('bufferingChanged', { isBuffering: (buffering = now) })
  }
  if (now) soon = setTimeout(say, 300)
  else say()
}

/** How far the sound is there, from where it is heard on. */
export function tellBuffered({ buffered, currentTime }: HTMLAudioElement): void {
  for (let at = 0; at < buffered.length; at++)
    if (buffered.start(at) <= currentTime && buffered.end(at) >= currentTime)
      tell('bufferedPositionChanged', { position: buffered.end(at) })
}
