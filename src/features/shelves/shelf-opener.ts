import { useTabRouter } from '#app/features/navigation/tab-router.ts'

/** Relative to the current tab. */
export type ShelfHref = string | { pathname: string; params: Record<string, string | number> }

const shelfPath = (href: ShelfHref): string =>
  typeof href === 'string'
    ? href
    : Object.entries(href.params).reduce(
        (path, [name, value]) => path.replace(`[${name}]`, encodeURIComponent(value)),
        href.pathname,
      )

export function useShelfOpener(href: ShelfHref | undefined): (() => void) | undefined {
  const { router, tab } = useTabRouter()
  return href === undefined ? undefined : () => router.push(`/${tab}/${shelfPath(href)}`)
}
