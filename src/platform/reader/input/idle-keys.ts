export type IdleKeys = ReturnType<typeof idleKeys>

/**
 * Handles keys that are pressed while nothing has the focus: they are meant for the book, if it is in front. Keys that
 * are pressed before the book is laid out are handled after that.
 */
export function idleKeys(root: HTMLElement) {
  const ending = new AbortController()
  const early: KeyboardEvent[] = []
  // Holding a key down must not turn pages that were never visible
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
