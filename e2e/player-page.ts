import '#app/start-device.ts'
import '../test/heard.ts'
import '../test/media-keys.ts'
import { openPublication, Storyteller } from '#app/core/native/storyteller.ts'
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
for (const event of events) Storyteller.addListener(event, (record) => void told.push({ event, record }))

const page = { player: Storyteller, openPublication, told }
Object.assign(globalThis, page)
declare global {
  var player: typeof page.player
  var openPublication: typeof page.openPublication
  var told: typeof page.told
}
