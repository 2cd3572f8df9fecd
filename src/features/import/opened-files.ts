import { decodeUriOrKeep } from '#app/lib/addresses/decode-uri.ts'

/** Prevents that the same import is started twice. */
export function createImportGuard() {
  const claimed = new Set<string>()
  return {
    isActive: (key: string) => claimed.has(key),
    /** Returns a function that ends the claim, or null when the key is already claimed. */
    claim(key: string) {
      if (claimed.has(key)) return null
      claimed.add(key)
      return () => void claimed.delete(key)
    },
  }
}
/** The guard for files that another app or the user opened with this one, by address. */
export const openedContentGuard = createImportGuard()

/**
 * The opened addresses, unchanged. Only these may be imported, because a link on any page could name a file of the
 * user.
 */
const opened = new Set<string>()
export const openedContentUrls = {
  remember: (url: string): void => void opened.add(url),
  /** Returns the original address for one that went through the router, which may have decoded it. */
  exactFor: (url: string): string | undefined =>
    opened.has(url) ? url : [...opened].find((known) => decodeUriOrKeep(known) === decodeUriOrKeep(url)),
}

/** How long a requested page may take to open. */
const pendingMs = 10_000
const pending = new Map<string, number>()
/** Allows one import page per file, although the system may pass it twice. */
export const openRouteGate = {
  shouldRoute(url: string, isActive: (url: string) => boolean, now = Date.now()): boolean {
    if (isActive(url) || now - (pending.get(url) ?? -Infinity) < pendingMs) return false
    pending.set(url, now)
    return true
  },
  arrived: (url: string): void => void pending.delete(url),
}
