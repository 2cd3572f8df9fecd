import { emitNativeEvent as tell } from '#app/platform/bridge/native-events.ts'

let buffering = false
let soon: ReturnType<typeof setTimeout> | undefined

/** Reports buffering only once it can be noticed, as every seek takes a moment. */
export function setBuffering(now: boolean): void {
  clearTimeout(soon)
  const say = () => {
    if (buffering !== now) tell('bufferingChanged', { isBuffering: (buffering = now) })
  }
  if (now) soon = setTimeout(say, 300)
  else say()
}

/** Reports how far the audio is loaded from the current second on. */
export function reportBuffered({ buffered, currentTime }: HTMLAudioElement): void {
  for (let at = 0; at < buffered.length; at++)
    if (buffered.start(at) <= currentTime && buffered.end(at) >= currentTime)
      tell('bufferedPositionChanged', { position: buffered.end(at) })
}
