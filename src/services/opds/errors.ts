const OPDS_NOT_A_FEED_MESSAGE =
  "This address isn't an OPDS feed. It opened a web page instead. Calibre and Calibre-Web feeds usually end in /opds."
export const OPDS_NO_FEED_FOUND_MESSAGE =
  "This address isn't an OPDS feed, and there's no feed at /opds either. Calibre and Calibre-Web feeds usually end in /opds. For Kavita or Komga, copy the OPDS address from the server's settings."
const OPDS_2_ONLY_MESSAGE =
  "This catalog speaks OPDS 2, which Lectern Voduro can't read yet. Some catalogs have a second address for OPDS 1: use that one."
export const OPDS_SIGN_IN_REQUIRED_MESSAGE =
  'The catalog asked for a username and password. Sign in with Re-authenticate on this page, and indexing restarts.'

type Failure = 'network' | 'http' | 'parse' | 'body'

export class OpdsFetchError extends Error {
  override name = 'OpdsFetchError'
  readonly statusCode: number | null
  /** The requested address, not that of a redirect. */
  readonly url: string
  readonly failure: Failure
  constructor(message: string, statusCode: number | null, url: string, failure?: Failure) {
    super(message)
    this.statusCode = statusCode
    this.url = url
    this.failure = failure ?? (statusCode === null ? 'network' : 'http')
  }
}

export class OpdsNotAFeedError extends OpdsFetchError {
  override name = 'OpdsNotAFeedError'
  /** The addresses of the feeds to which the web page links. */
  readonly alternates: string[]
  constructor(url: string, alternates: string[]) {
    super(OPDS_NOT_A_FEED_MESSAGE, null, url, 'parse')
    this.alternates = alternates
  }
}

export class Opds2OnlyError extends OpdsFetchError {
  override name = 'Opds2OnlyError'
  constructor(url: string) {
    super(OPDS_2_ONLY_MESSAGE, null, url, 'parse')
  }
}

export class OpdsNoFeedFoundError extends OpdsFetchError {
  override name = 'OpdsNoFeedFoundError'
  constructor(url: string) {
    super(OPDS_NO_FEED_FOUND_MESSAGE, null, url, 'parse')
  }
}

/**
 * Thrown when the typed address links or redirects to a catalog on another server, for which the login wasn't entered.
 */
export class OpdsElsewhereError extends OpdsFetchError {
  override name = 'OpdsElsewhereError'
  constructor(url: string, catalogUrl: string) {
    super(`This address leads to the catalog ${catalogUrl}. Use that one if it is yours.`, null, url, 'parse')
  }
}

export const isOpdsSignInFailure = (error: unknown, { orForbidden = false } = {}): error is OpdsFetchError =>
  error instanceof OpdsFetchError && (error.statusCode === 401 || (orForbidden && error.statusCode === 403))
