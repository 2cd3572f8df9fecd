import '#app/start-device.ts'
import '../test/heard.ts'
import '../test/media-keys.ts'
import { openPublication, nativePlayer } from '#app/core/native/native-player.ts'
import type { NativeEvents } from '#app/platform/bridge/native-events.ts'

/** The player's events in order, except for positions, of which there are too many. */
const told: { event: string; record: any }[] = []
const events: (keyof NativeEvents)[] = [
  'trackChanged',
  'isPlayingChanged',
  'bufferingChanged',
  'chapterChanged',
  'clipChanged',
  'seeked',
  'playbackEnded',
  'playbackFailed',
]
for (const event of events) nativePlayer.addListener(event, (record) => void told.push({ event, record }))

const page = { player: nativePlayer, openPublication, told }
Object.assign(globalThis, page)
declare global {
  var player: typeof page.player
  var openPublication: typeof page.openPublication
  var told: typeof page.told
}
