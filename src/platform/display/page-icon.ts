let stopFollowing: (() => void) | undefined

/** Sets the icon of the browser's tab, which follows the system's appearance. Null brings back the page's own. */
export function setPageIcon(pictures: { light: string; dark: string } | null): void {
  const link = globalThis.document?.querySelector<HTMLLinkElement>('link[rel=icon]')
  if (!link) return
  stopFollowing?.()
  const dark = matchMedia('(prefers-color-scheme: dark)')
  const show = () => {
    link.href = pictures?.[dark.matches ? 'dark' : 'light'] ?? '/icon.svg'
  }
  show()
  dark.addEventListener('change', show)
  stopFollowing = () => dark.removeEventListener('change', show)
}
