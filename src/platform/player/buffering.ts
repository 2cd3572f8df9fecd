import { emitNativeEvent } from '#app/platform/bridge/native-events.ts'

let buffering = false
let timer: ReturnType<typeof setTimeout> | undefined

/** Reports buffering only once it can be noticed, as every seek takes a moment. */
export function setBuffering(now: boolean): void {
  clearTimeout(timer)
  const report = () => {
    if (buffering !== now) emitNativeEvent('bufferingChanged', { isBuffering: (buffering = now) })
  }
  if (now) timer = setTimeout(report, 300)
  else report()
}

/** Reports how far the audio is loaded from the current second on. */
export function reportBuffered({ buffered, currentTime }: HTMLAudioElement): void {
  for (let at = 0; at < buffered.length; at++)
    if (buffered.start(at) <= currentTime && buffered.end(at) >= currentTime)
      emitNativeEvent('bufferedPositionChanged', { position: buffered.end(at) })
}
