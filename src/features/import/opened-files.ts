/** Whether work on a thing is under way, so that it isn't begun twice. */
export function createImportGuard() {
  const claimed = new Set<string>()
  return {
    isActive: (key: string) => claimed.has(key),
    /** Returns the function that ends the claim, or null when the key is claimed already. */
    claim(key: string) {
      if (claimed.has(key)) return null
      claimed.add(key)
      return () => void claimed.delete(key)
    },
  }
}
/** By the address of a file that another app, or the reader, opened with this one. */
export const openedContentGuard = createImportGuard()

/** Addresses as they arrived. Only these may be imported: a link on any page could name a file of the reader's. */
const opened = new Set<string>()
const plain = (url: string) => {
  try {
    return decodeURIComponent(url)
  } catch {
    return url
  }
}
export const openedContentUrls = {
  remember: (url: string): void => void opened.add(url),
  /** The exact address behind one that went through the router, which may have decoded it. */
  exactFor: (url: string): string | undefined =>
    opened.has(url) ? url : [...opened].find((known) => plain(known) === plain(url)),
}

/** How long a page that was asked for may take to open. */
const pendingMs = 10_000
const pending = new Map<string, number>()
/** One import page for each file, though the system may hand it over twice. */
export const openRouteGate = {
  shouldRoute(url: string, isActive: (url: string) => boolean, now = Date.now()): boolean {
    if (isActive(url) || now - (pending.get(url) ?? -Infinity) < pendingMs) return false
    pending.set(url, now)
    return true
  },
  arrived: (url: string): void => void pending.delete(url),
}
