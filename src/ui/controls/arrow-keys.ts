type KeyEvent = {
  key: string
  preventDefault: () => void
  currentTarget: unknown
}
/**
 * Returns a key handler for a radio group or tab list: the arrow keys move the focus and choose the option, as in a
 * browser's own controls.
 */
export const arrowKeys = (selected: number, count: number, choose: (index: number) => void): object => ({
  onKeyDown: (event: KeyEvent) => {
    const row = event.currentTarget as HTMLElement
    // If none is selected, the first has the focus
    const at = Math.max(selected, 0)
    const forwards = getComputedStyle(row).direction === 'rtl' ? 'ArrowLeft' : 'ArrowRight'
    const steps: Record<string, number> = {
      ArrowLeft: forwards === 'ArrowLeft' ? 1 : -1,
      ArrowRight: forwards === 'ArrowRight' ? 1 : -1,
      ArrowDown: 1,
      ArrowUp: -1,
      Home: -at,
      End: count - 1 - at,
    }
    const step = steps[event.key]
    if (step === undefined) return
    event.preventDefault()
    const next = (at + step + count) % count
    if (next !== selected) choose(next)
    row.querySelectorAll<HTMLElement>('[role=radio], [role=tab]')[next]?.focus()
  },
})
