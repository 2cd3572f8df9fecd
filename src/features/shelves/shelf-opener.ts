import { useTabRouter } from '#app/features/navigation/tab-router.ts'

/** `href` is relative to the current tab. */
export function useShelfOpener(href: string | undefined): (() => void) | undefined {
  const { router, tab } = useTabRouter()
  return href === undefined ? undefined : () => router.push(`/${tab}/${href}`)
}
