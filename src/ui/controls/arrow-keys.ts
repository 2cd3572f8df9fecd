type KeyEvent = {
  key: string
  preventDefault: () => void
  currentTarget: unknown
}
/**
 * Lets the arrow keys move among the options of a radio group or tab list, as a browser's own do:
 * the focus goes along, and the option is chosen.
 */
export const arrowKeys = (selected: number, count: number, choose: (index: number) => void): object => ({
  onKeyDown: (event: KeyEvent) => {
    const row = event.currentTarget as HTMLElement
    // Where none is selected, the focus stands on the first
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
