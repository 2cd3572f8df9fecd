import { onDeviceEvent, service } from '#app/platform/bridge/device.ts'
import type { DeviceEvents } from '#host/events.ts'

const host = service('narration')

type NarrationEventName = Extract<keyof DeviceEvents, `narration${string}`>

/** The generator of whole-book narrations. */
export const lecternNarration = {
  status: () => host.status(),
  /** A phone shows the number of waiting jobs in a notification; a computer has no use for it. */
  start: (planIndexUri: string, _queuedBehind: number) => host.start(planIndexUri),
  setQueuedCount: (_count: number): void => {},
  cancel: (bookUuid: string) => host.cancel(bookUuid),
  writeText: (uri: string, text: string) => host.writeText(uri, text),
  addListener: <E extends NarrationEventName>(event: E, listener: (record: DeviceEvents[E]) => void) => ({
    remove: onDeviceEvent(event, listener),
  }),
}
