/** What the browser presses by itself. */
const NATIVE = 'a[href], button, input, textarea, select'
const PRESSED_BY_SPACE =
  '[role=switch], [role=checkbox], [role=radio], [role=tab], [role=option], [role^=menuitem]'

/**
 * Lets Enter press links without an address, and the space bar press switches, tabs and rows that can be ticked, as in
 * a browser's own controls. React Native for the browser leaves these keys to the browser, which knows no such controls.
 */
export function pressControlsByKey(): () => void {
  function onKeyDown(event: KeyboardEvent) {
    const { key, target, repeat } = event
    if (event.ctrlKey || event.metaKey || event.altKey) return
    if (!(target instanceof HTMLElement) || target.matches(NATIVE)) return
    if (!target.matches(key === 'Enter' ? '[role=link]' : key === ' ' ? PRESSED_BY_SPACE : ':not(*)')) return
    event.preventDefault()
    event.stopPropagation()
    if (!repeat) target.click()
  }
  window.addEventListener('keydown', onKeyDown, true)
  return () => window.removeEventListener('keydown', onKeyDown, true)
}
