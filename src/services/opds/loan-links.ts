import { minBy } from 'es-toolkit/array'
import { normalizeMimeType } from '#app/lib/files/file-extensions.ts'
import { atomChildren, atomText } from './atom.ts'
import type { OpdsFormat } from './link-formats.ts'
import { ACQUISITION_RELS, REVOKE_REL } from './relations.ts'
import { childrenNamed, type XmlElement } from './xml.ts'

const BEARER_TOKEN_TYPE = 'application/vnd.librarysimplified.bearer-token+json'
const LCP_LICENSE_TYPE = 'application/vnd.readium.lcp.license.v1.0+json'
const ADOBE_DRM_TYPE = 'application/vnd.adobe.adept+xml'
/** Older lending servers write the second. */
const ADOBE_DRM_TYPES = [ADOBE_DRM_TYPE, 'vnd.adobe/adept+xml']
const LCP_AUDIOBOOK_TYPE = 'application/audiobook+lcp'
const HANDOFF_TYPES = new Set([BEARER_TOKEN_TYPE, LCP_LICENSE_TYPE, ...ADOBE_DRM_TYPES])
const CONTENT_TYPES = new Map<string, OpdsFormat>([
  ['application/epub+zip', 'ebook'],
  ['application/audiobook+zip', 'audiobook'],
  [LCP_AUDIOBOOK_TYPE, 'audiobook'],
])

export type IndirectAcquisition = { type: string; children: IndirectAcquisition[] }
export type LoanLink = {
  rel: 'borrow' | 'acquisition' | 'open-access'
  href: string
  type: string
  indirect: IndirectAcquisition[]
  templated: boolean
  availability?: { status: string; since?: string; until?: string }
  copies?: { total?: number; available?: number }
  holds?: { total?: number; position?: number }
}
export type OpdsEntryLoan = { borrowLinks: LoanLink[]; fulfillLinks: LoanLink[]; revokeHref?: string }
export type UnsupportedReason = 'adobe-drm' | 'streaming-audiobook' | 'format'
export type DeliveryPlan = { contentType: string } & (
  | { kind: 'direct' | 'bearer-token' | 'lcp'; content: OpdsFormat }
  | { kind: 'unsupported'; reason: UnsupportedReason }
)
export type LoanLinkPlan = { link: LoanLink; plan: DeliveryPlan }

const numberOf = (text: string | undefined) => (Number.isFinite(Number(text)) ? Number(text) : undefined)
const typeOf = ({ attributes }: XmlElement) => attributes.type?.trim() ?? ''

function hrefOf({ attributes }: XmlElement, baseUrl: string): string | undefined {
  const href = attributes.href?.trim()
  return href ? (URL.parse(href, baseUrl)?.href ?? href) : undefined
}

const readIndirect = (parent: XmlElement): IndirectAcquisition[] =>
  childrenNamed(parent, 'indirectAcquisition').map((child) => ({
    type: typeOf(child),
    children: readIndirect(child),
  }))

function readLoanLink(link: XmlElement, baseUrl: string): LoanLink | null {
  const rel = ACQUISITION_RELS.get(link.attributes.rel ?? '')
  const href = hrefOf(link, baseUrl)
  if (!href || (rel !== 'borrow' && rel !== 'acquisition' && rel !== 'open-access')) return null
  const attributesOf = (name: string) => childrenNamed(link, name)[0]?.attributes
  const { status, since, until } = attributesOf('availability') ?? {}
  const copies = attributesOf('copies')
  const holds = attributesOf('holds')
  return {
    rel,
    href,
    type: typeOf(link),
    indirect: readIndirect(link),
    templated: /\{\?[^{}]*\}/.test(link.attributes.href ?? ''),
    availability: status ? { status, since, until } : undefined,
    copies: copies && { total: numberOf(copies.total), available: numberOf(copies.available) },
    holds: holds && { total: numberOf(holds.total), position: numberOf(holds.position) },
  }
}

/** Returns whether the link belongs to a loan. A normal download link has none of these properties. */
const isFulfillment = ({ rel, indirect, availability, type }: LoanLink) =>
  rel !== 'borrow' && (indirect.length > 0 || !!availability || HANDOFF_TYPES.has(normalizeMimeType(type)))

function readEntryLoan(entry: XmlElement, baseUrl: string): OpdsEntryLoan | null {
  const links = atomChildren(entry, 'link').flatMap((link) => readLoanLink(link, baseUrl) ?? [])
  const borrowLinks = links.filter(({ rel }) => rel === 'borrow')
  const fulfillLinks = links.filter(isFulfillment)
  const revokeLink = atomChildren(entry, 'link').findLast(({ attributes }) => attributes.rel === REVOKE_REL)
  const revokeHref = revokeLink && hrefOf(revokeLink, baseUrl)
  return borrowLinks.length || fulfillLinks.length || revokeHref
    ? { borrowLinks, fulfillLinks, revokeHref }
    : null
}

/** Returns the loans by their entry's id. `root` is a feed, or the single entry with which a library answers a borrow. */
export function readFeedLoanInfo(root: XmlElement, baseUrl: string): Map<string, OpdsEntryLoan> {
  const entries = new Map<string, OpdsEntryLoan>()
  for (const entry of root.name === 'entry' ? [root] : atomChildren(root, 'entry')) {
    const id = atomText(entry, 'id')
    const loan = readEntryLoan(entry, baseUrl)
    if (id && loan) entries.set(id, loan)
  }
  return entries
}

/** Returns every sequence of types from the outermost container to the content. */
const chainsOf = ({ type, children }: IndirectAcquisition): string[][] =>
  children.length ? children.flatMap(chainsOf).map((chain) => [type, ...chain]) : [[type]]

function planForChain(chain: string[]): DeliveryPlan {
  const contentType = chain.at(-1) ?? ''
  const types = chain.map(normalizeMimeType)
  const innermost = normalizeMimeType(contentType)
  const unsupported = (reason: UnsupportedReason) => ({ kind: 'unsupported', reason, contentType }) as const
  if (types.some((type) => ADOBE_DRM_TYPES.includes(type))) return unsupported('adobe-drm')
  if (innermost === 'application/audiobook+json') return unsupported('streaming-audiobook')
  const content = CONTENT_TYPES.get(innermost)
  if (!content) return unsupported('format')
  if (types.includes(LCP_LICENSE_TYPE) || innermost === LCP_AUDIOBOOK_TYPE)
    return { kind: 'lcp', content, contentType }
  return { kind: types.includes(BEARER_TOKEN_TYPE) ? 'bearer-token' : 'direct', content, contentType }
}

const PLAN_RANK = { direct: 0, 'bearer-token': 1, lcp: 2, unsupported: 3 }
const deliversEbook = (plan: DeliveryPlan) => plan.kind !== 'unsupported' && plan.content === 'ebook'

/** Returns the best format that the link offers; of two equal ones, the ebook. */
export function deliveryPlan({ rel, type, indirect }: LoanLink): DeliveryPlan {
  // The type of a borrow link is that of the library's answer, not of the book
  const chains = rel === 'borrow' ? indirect.flatMap(chainsOf) : chainsOf({ type, children: indirect })
  const best = minBy(
    chains.map(planForChain),
    (plan) => PLAN_RANK[plan.kind] * 2 - Number(deliversEbook(plan)),
  )
  return best ?? { kind: 'unsupported', reason: 'format', contentType: type }
}

export function bestLoanLink(links: readonly LoanLink[]): LoanLinkPlan | null {
  const plans = links
    .filter(({ templated }) => !templated)
    .map((link) => ({ link, plan: deliveryPlan(link) }))
  return minBy(plans, ({ plan }) => PLAN_RANK[plan.kind]) ?? null
}
