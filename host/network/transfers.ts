import { onPageGone } from '../page-gone.ts'

const running = new Map<string, AbortController>()

/** The page names its transfers, so that it can stop one before there is any answer. */
export function begin(id: string): AbortSignal {
  const controller = new AbortController()
  running.set(id, controller)
  return controller.signal
}
export const end = (id: string) => void running.delete(id)
export function stop(id: string) {
  running.get(id)?.abort()
  end(id)
}
onPageGone(() => [...running.keys()].forEach(stop))
