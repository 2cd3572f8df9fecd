import { withoutTrailingSlashes } from './trailing-slashes.ts'

/** A BookOrbit address as typed, without a trailing slash or API path. Throws when it can't be one. */
export function normalizeBookOrbitUrl(address: string): string {
  const typed = address.trim()
  const url = URL.parse(/^[a-z][a-z\d+.-]*:\/\//i.test(typed) ? typed : `https://${typed}`)
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password || url.search || url.hash)
    throw new Error('Enter a BookOrbit server address without credentials, query parameters or fragments.')
  return url.origin + withoutTrailingSlashes(url.pathname).replace(/\/api\/v1$/, '')
}

export function bookOrbitUrl(address: string, path: string): string {
  if (!/^\/(?!\/)/.test(path) || /[\\#]/.test(path) || path.split(/[/?]/).includes('..'))
    throw new Error('Invalid BookOrbit API path.')
  return `${normalizeBookOrbitUrl(address)}/api/v1${path}`
}
