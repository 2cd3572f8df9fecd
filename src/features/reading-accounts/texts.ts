import { compact } from 'es-toolkit/array'
import { countOf } from '#app/lib/text/format.ts'
import type { OutboxDrainResult } from './drain.ts'
import type { ListMappings, ReadingAccount } from './queries.ts'
import { SHELF_TITLES } from './synced-lists.ts'

type ShelfFacts = { statusName?: string; listUuids: readonly string[]; listMappings: ListMappings }
type HardcoverCardInput = ShelfFacts & {
  dontTrack: boolean
  matchState: string
  outbox: { waiting: number; blocked: number; refused: number }
  /** Whether a change was ever sent. The status that the book had before it was matched isn't sent. */
  isSent: boolean
}

function hardcoverStateName({ statusName, listUuids, listMappings }: ShelfFacts): string | null {
  if (statusName === 'Completed') return 'Read'
  const isOn = (role: keyof ListMappings) => listUuids.some((uuid) => uuid === listMappings[role])
  const left = (['paused', 'didNotFinish'] as const).find(isOn)
  if (left) return SHELF_TITLES[left]
  // A book stays on "To Be Read" when it is begun
  if (statusName === 'Reading') return 'Reading'
  return isOn('wantToRead') ? SHELF_TITLES.wantToRead : null
}

export function hardcoverCardText(input: HardcoverCardInput): { primary: string; secondary: string } {
  const { dontTrack, matchState, outbox } = input
  if (dontTrack) return { primary: 'Not synced', secondary: 'Syncing is off for this book' }
  if (matchState === 'pending') return { primary: 'Checking', secondary: 'Looking up this book' }
  if (matchState !== 'matched') return { primary: 'Needs a match', secondary: 'Tap to choose the book' }
  const primary = hardcoverStateName(input)
  const isQueued = outbox.blocked + outbox.waiting + outbox.refused > 0
  if (!primary || (!isQueued && !input.isSent))
    return { primary: 'Matched', secondary: 'Nothing to sync yet' }
  if (outbox.blocked) return { primary, secondary: 'Waiting for a match' }
  if (outbox.waiting) return { primary, secondary: `${countOf(outbox.waiting, 'change')} waiting` }
  return {
    primary,
    secondary: outbox.refused ? `${countOf(outbox.refused, 'change')} refused` : 'Up to date',
  }
}

const NOT_SYNCED = {
  'no-account': "Hardcover isn't connected",
  offline: "Can't reach Hardcover right now. Try again on a connection Lectern can use.",
  'needs-sign-in': 'Sign in to Hardcover again to sync',
}

export function syncNowMessage(result: OutboxDrainResult, [title, ...others]: readonly string[]): string {
  if (result.kind !== 'done') return NOT_SYNCED[result.kind]
  const parts = compact([
    result.sent && `Sent ${countOf(result.sent, 'change')}`,
    result.retry && `${countOf(result.retry, 'change')} will retry`,
    result.refused && `Hardcover refused ${countOf(result.refused, 'change')}`,
    title &&
      (others.length
        ? `${title} and ${others.length} more need a match first`
        : `${title} needs a match first`),
  ])
  return parts.join('. ') || 'Hardcover is up to date'
}

export const accountHolder = ({ username, displayName }: ReadingAccount): string =>
  username ? `@${username}` : displayName || 'Linked'
