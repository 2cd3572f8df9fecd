import { service } from '#app/platform/bridge/device.ts'

export type { EntityKind, EntityTag } from '#host/names/tagger.ts'

const names = service('names')
let backgroundTask: PromiseWithResolvers<void> | undefined

export const NlpEntities = {
  /** For at most 60,000 characters. */
  tagEntities: (text: string) => names.tagEntities(text),
  /** A browser does not freeze a hidden page while it holds a lock. */
  beginBackgroundTask(): void {
    const { promise } = (backgroundTask ??= Promise.withResolvers())
    navigator.locks?.request('indexing', { mode: 'shared' }, () => promise).catch(() => {})
  },
  endBackgroundTask(): void {
    backgroundTask?.resolve()
    backgroundTask = undefined
  },
}
