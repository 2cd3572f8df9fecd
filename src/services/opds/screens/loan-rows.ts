import { countOf } from '#app/lib/text/format.ts'
import {
  deliveryPlan,
  type LoanLink,
  type LoanLinkPlan,
  type UnsupportedReason,
} from '#app/services/opds/loan-links.ts'
import { LCP_NOT_YET_MESSAGE } from '#app/services/opds/loans.ts'

const UNSUPPORTED_WORDS: Record<UnsupportedReason, string> = {
  'adobe-drm': "This library only lends it with Adobe DRM, which Lectern Voduro can't open.",
  'streaming-audiobook': "This library only streams this audiobook, which Lectern Voduro can't play yet.",
  format: "Lectern Voduro can't open the format this library lends.",
}

/** Returns why the app can't open what a link offers, or undefined when it can. */
export function deliveryObstacle(link: LoanLink): string | undefined {
  const plan = deliveryPlan(link)
  if (plan.kind === 'unsupported') return UNSUPPORTED_WORDS[plan.reason]
  return plan.kind === 'lcp' ? LCP_NOT_YET_MESSAGE : undefined
}

export const isBorrowable = (link: LoanLink): boolean => deliveryPlan(link).kind !== 'unsupported'

export function borrowRow({ availability, copies, holds }: LoanLink) {
  const isAvailable = availability?.status !== 'unavailable' && copies?.available !== 0
  const facts = [
    copies?.total !== undefined &&
      `${copies.available ?? 0} of ${countOf(copies.total, 'copy', 'copies')} free`,
    holds?.total && countOf(holds.total, 'hold'),
  ]
  return {
    ...(isAvailable ? { title: 'Borrow', icon: 'books.vertical' } : { title: 'Place a hold', icon: 'clock' }),
    subtitle: facts.filter(Boolean).join(', '),
  }
}

export function holdRow({ ready, position }: { ready: boolean; position?: number }) {
  if (ready) return { title: 'Your hold is ready', subtitle: "Open the library's loans to borrow it." }
  return {
    title: 'On hold',
    subtitle: position === undefined ? "You're in line for a copy." : `You're number ${position} in line.`,
  }
}

export function onLoanSubtitle(fulfill: LoanLinkPlan | null, until = ''): string {
  if (!fulfill) return 'No file Lectern Voduro can download.'
  if (Number.isNaN(Date.parse(until))) return 'Tap to download.'
  const due = new Date(until).toLocaleDateString(undefined, { month: 'short', day: 'numeric' })
  return `Due back ${due}. Tap to download again.`
}
