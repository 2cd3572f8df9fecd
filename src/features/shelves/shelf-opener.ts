import { useTabRouter } from '#app/features/navigation/tab-router.ts'

/** The address of a shelf's page, relative to the current tab. */
export type ShelfHref = string

export function useShelfOpener(href: ShelfHref | undefined): (() => void) | undefined {
  const { router, tab } = useTabRouter()
  return href === undefined ? undefined : () => router.push(`/${tab}/${href}`)
}
