export type IdleKeys = ReturnType<typeof idleKeys>

/**
 * Keys that are pressed while nothing has the focus are meant for the book, as long as it's the one in front. What was
 * pressed before the book is laid out is kept until it is.
 */
export function idleKeys(root: HTMLElement) {
  const ending = new AbortController()
  const early: KeyboardEvent[] = []
  // a key that is held down must not turn pages that nobody has seen
  let answer = (event: KeyboardEvent) => {
    if (!event.repeat) early.push(event)
  }
  const isInFront = () => root.checkVisibility() && !root.closest('[inert], [aria-hidden=true]')
  document.addEventListener(
    'keydown',
    (event) => {
      const target = event.target as Element
      if (!root.contains(target) && !target.closest('[role=dialog], [role=menu]') && isInFront())
        answer(event)
    },
    { signal: ending.signal },
  )
  return {
    answerWith(next: (event: KeyboardEvent) => void): void {
      answer = next
      early.splice(0).forEach(next)
    },
    end: (): void => ending.abort(),
  }
}
