import { attempt } from 'es-toolkit/util'
import { type Credentials, fetchWithAuth } from '#app/core/http-authentication.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import { recordOf } from '#app/lib/json/loose-json.ts'
import { bestLoanLink, type LoanLinkPlan, type OpdsEntryLoan, readFeedLoanInfo } from './loan-links.ts'
import { parseXml } from './xml.ts'

export const LCP_NOT_YET_MESSAGE =
  "This loan is protected with library DRM (Readium LCP). Lectern Voduro can borrow it but can't open protected copies yet."
const PROBLEM_DETAIL_TYPE = 'application/api-problem+json'
const ACCEPT_ENTRY = `application/atom+xml;type=entry;profile=opds-catalog, application/atom+xml, ${PROBLEM_DETAIL_TYPE};q=0.9, */*;q=0.1`
/** Long, because a library may have to ask its distributor. */
const TIMEOUT_MS = 60_000

export type BorrowResult = { revokeHref?: string } & (
  | { kind: 'loan'; fulfill: LoanLinkPlan | null; until?: string }
  | { kind: 'hold'; ready: boolean; position?: number }
)
type Hold = Extract<BorrowResult, { kind: 'hold' }>
export type BearerToken = { accessToken: string; location: string }

export class LibraryLoanError extends Error {
  override name = 'LibraryLoanError'
  readonly kind: 'sign-in' | 'problem' | 'http' | 'body'
  readonly statusCode: number | null
  constructor(message: string, kind: LibraryLoanError['kind'], statusCode: number | null = null) {
    super(message)
    this.kind = kind
    this.statusCode = statusCode
  }
}

const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '')
const parseJsonRecord = (text: string) => recordOf(attempt((): unknown => JSON.parse(text.trim()))[1])

async function loanError(response: Response): Promise<LibraryLoanError> {
  const { status } = response
  if (status === 401)
    return new LibraryLoanError("The library didn't accept this card and PIN.", 'sign-in', status)
  const { title, detail } = parseJsonRecord(await response.text().catch(() => ''))
  // Many libraries end the title like a sentence
  const problem = [title, detail].map(trimmed).filter(Boolean).join(': ').replace('.: ', ': ')
  return problem
    ? new LibraryLoanError(problem, 'problem', status)
    : new LibraryLoanError(`The library answered HTTP ${status}.`, 'http', status)
}

const askLibrary = (url: string, card?: Credentials) =>
  fetchWithAuth(
    url,
    { headers: { Accept: ACCEPT_ENTRY }, signal: AbortSignal.timeout(TIMEOUT_MS), namedBy: '' },
    card,
  )

/** Returns the reader's place in the queue for a book, if there is one. */
export function holdOf({ borrowLinks, fulfillLinks, revokeHref }: OpdsEntryLoan): Hold | null {
  const hold = borrowLinks.find(({ availability }) => /^(reserved|ready)$/.test(availability?.status ?? ''))
  if (!hold || fulfillLinks.length) return null
  const { availability, holds } = hold
  return { kind: 'hold', ready: availability?.status === 'ready', position: holds?.position, revokeHref }
}

async function borrowResultFromXml(xml: string, baseUrl: string): Promise<BorrowResult> {
  const root = await parseXml(xml).catch((error: unknown) => {
    throw new LibraryLoanError(`The library's answer wasn't an OPDS entry: ${String(error)}`, 'body')
  })
  const [loan] = readFeedLoanInfo(root, baseUrl).values()
  if (!loan) throw new LibraryLoanError("The library answered without the book's loan details.", 'body')
  const hold = holdOf(loan)
  if (hold) return hold
  const { fulfillLinks, revokeHref } = loan
  const fulfill = bestLoanLink(fulfillLinks)
  return { kind: 'loan', fulfill, until: fulfill?.link.availability?.until, revokeHref }
}

/** Borrows the book, or places a hold. Pass the card through `loginFor`. */
export async function borrowLoan(url: string, card: Credentials | undefined): Promise<BorrowResult> {
  const response = await askLibrary(url, card).catch((error: unknown) => {
    throw new LibraryLoanError(syncErrorMessage(error), 'http')
  })
  if (!response.ok) throw await loanError(response)
  const xml = await response.text().catch((error: unknown) => {
    throw new LibraryLoanError(
      `Couldn't read the library's answer: ${String(error)}`,
      'body',
      response.status,
    )
  })
  return borrowResultFromXml(xml, response.url || url)
}

/** Returns a loan or cancels a hold. Pass the card through `loginFor`. */
export async function returnLoan(url: string, card: Credentials | undefined): Promise<void> {
  const response = await askLibrary(url, card)
  if (!response.ok) throw await loanError(response)
}

export function parseBearerToken(text: string): BearerToken | null {
  const { token_type: type, access_token: accessToken, location } = parseJsonRecord(text)
  if (trimmed(type).toLowerCase() !== 'bearer' || typeof accessToken !== 'string') return null
  if (typeof location !== 'string' || !/^https?:\/\//i.test(location)) return null
  return { accessToken, location }
}

export function looksLikeLcpLicense(text: string): boolean {
  const { links, encryption } = parseJsonRecord(text)
  return (
    isRecord(encryption) && Array.isArray(links) && links.some((link) => recordOf(link).rel === 'publication')
  )
}
