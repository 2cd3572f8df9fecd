import type { DeepViewQueueSnapshot } from '#app/features/deep-view/queue/snapshot.ts'
import type { BookIndexOffer, BookIndexPlan } from './planning.ts'

const INDEX_FROM_EBOOK_ACTION = 'index-from-ebook'
const INDEX_FROM_AUDIOBOOK_ACTION = 'index-from-audiobook'

export type IndexRowTone = 'none' | 'working' | 'text' | 'audio' | 'failed'
type BookIndexMenu = {
  menuTitle: string
  menuSubtitle: string
  item: { actionKey: string; title: string; subtitle?: string }
}
type BookIndexRowView = {
  subtitle: string
  tone: IndexRowTone
  action: { kind: 'stop'; bookUuid: string } | { kind: 'menu'; label: string; menu: BookIndexMenu } | null
}

const FROM_EBOOK = { actionKey: INDEX_FROM_EBOOK_ACTION, title: 'Index from the ebook' }
const MENUS = {
  text: {
    menuTitle: 'Index this book',
    menuSubtitle:
      "Deep View reads the book's text on this device to find who and where recur across the series.",
    item: FROM_EBOOK,
  },
  textReplacingAudio: {
    menuTitle: 'An ebook is here now',
    menuSubtitle:
      'Deep View can read the ebook on this device. Its index replaces the one from audio, which is less accurate.',
    item: { ...FROM_EBOOK, subtitle: 'Replaces the index from audio' },
  },
  transcript: {
    menuTitle: 'No ebook to read',
    menuSubtitle:
      "Deep View can read names from the saved audiobook transcript instead. Names heard in audio are less accurate than a book's text.",
    item: {
      actionKey: INDEX_FROM_AUDIOBOOK_ACTION,
      title: 'Index from the audiobook (from transcript)',
      subtitle: 'Less accurate',
    },
  },
  transcribeFirst: {
    menuTitle: 'No ebook to read',
    menuSubtitle:
      "Deep View can transcribe the audiobook on this device and read names from the transcript. That is slower, and names heard in audio are less accurate than a book's text.",
    item: {
      actionKey: INDEX_FROM_AUDIOBOOK_ACTION,
      title: 'Index from the audiobook (transcribe first)',
      subtitle: 'Slower and less accurate',
    },
  },
} satisfies Record<string, BookIndexMenu>

function bookIndexMenu(offer: BookIndexOffer): BookIndexMenu | null {
  if (offer.kind === 'none') return null
  if (offer.kind === 'text') return offer.replacesAudio ? MENUS.textReplacingAudio : MENUS.text
  return offer.job.transcribed ? MENUS.transcript : MENUS.transcribeFirst
}

function describeQueued(bookUuid: string, { current, waiting }: DeepViewQueueSnapshot): string {
  if (current?.bookUuid !== bookUuid)
    return waiting && !current ? 'Waits while a book is open or a readaloud is playing' : 'Waiting to index'
  const { phase, chaptersDone, chaptersTotal } = current
  if (phase === 'transcribing') return 'Transcribing the audiobook first. This takes a while.'
  return chaptersTotal > 0 ? `Indexing, ${Math.round((chaptersDone / chaptersTotal) * 100)}%` : 'Indexing'
}

function describePlan({
  status,
  offer,
}: BookIndexPlan): [subtitle: string, tone: IndexRowTone, label: string] {
  if (status.kind === 'waiting-transcript')
    return ['Waiting for the transcript. The index follows once it is saved.', 'working', 'Index']
  if (status.kind === 'failed') return [`Failed. ${status.reason}`, 'failed', 'Try Again']
  if (status.kind === 'none')
    return [
      offer.kind === 'none' && offer.need ? `Not indexed. ${offer.need}` : 'Not indexed',
      'none',
      'Index',
    ]
  if (status.source === 'text')
    return [`Indexed from the ebook${status.stale ? ' by an older version' : ''}`, 'text', 'Re-index']
  if (offer.kind === 'text') return ['Indexed from audio. The ebook can replace it.', 'audio', 'Re-index']
  return [
    `Indexed from audio${status.stale ? ' by an older version' : ', less accurate'}`,
    'audio',
    'Re-index',
  ]
}

export function bookIndexRowView(plan: BookIndexPlan, queue: DeepViewQueueSnapshot): BookIndexRowView {
  const queued = plan.members.find((uuid) => queue.bookUuids.includes(uuid))
  if (queued)
    return {
      subtitle: describeQueued(queued, queue),
      tone: 'working',
      action: { kind: 'stop', bookUuid: queued },
    }
  const reason = plan.members.map((uuid) => queue.failures[uuid]).find(Boolean)
  const [subtitle, tone, label] = describePlan(
    reason ? { ...plan, status: { kind: 'failed', reason } } : plan,
  )
  const menu = bookIndexMenu(plan.offer)
  return { subtitle, tone, action: menu && { kind: 'menu', label, menu } }
}
