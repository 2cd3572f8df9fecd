/** Moves the focus in an open menu, with the keys of desktop menus. */
export function moveInMenu(event: KeyboardEvent & { currentTarget: EventTarget | null }) {
  const menu = event.currentTarget as HTMLElement
  // Disabled rows are left out, so the keys skip them.
  const items = [...menu.querySelectorAll<HTMLElement>('[role^=menuitem]:not([aria-disabled=true])')]
  // This is -1 while the panel itself has the focus, as after opening by touch.
  const at = items.indexOf(document.activeElement as HTMLElement)
  const current = items[at]
  const { key, shiftKey } = event
  const turn = (item: HTMLElement | undefined) => {
    if (!item) return
    event.preventDefault()
    item.focus()
  }
  // Both directions wrap. With 3 items, up from 0 or -1 goes to the last, and down from 2 gives 3
  // % 3 = 0. In an empty menu, the lookup gives undefined and `turn` does nothing.
  if (key === 'ArrowUp' || (key === 'Tab' && shiftKey)) turn(items.at(at <= 0 ? -1 : at - 1))
  else if (key === 'ArrowDown' || key === 'Tab') turn(items[(at + 1) % items.length])
  else if (key === 'Home') turn(items[0])
  else if (key === 'End') turn(items.at(-1))
  else if (key === 'ArrowRight' && current?.ariaExpanded === 'false') current.click()
  else if (key === 'ArrowLeft' && current?.ariaExpanded === 'true') current.click()
  else if (key.length === 1 && key !== ' ' && !event.ctrlKey && !event.metaKey && !event.altKey) {
    // The search starts after the current item and ends with it, so repeating a letter cycles
    // through its matches.
    const after = [...items.slice(at + 1), ...items.slice(0, at + 1)]
    turn(after.find((item) => item.textContent.toLowerCase().startsWith(key.toLowerCase())))
  }
}
