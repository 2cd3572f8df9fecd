import type { Locator } from '#app/lib/publication/locator.ts'
import type { Clip } from '#app/lib/publication/manifests.ts'
import { isOneOf } from '#app/platform/player/clip-order.ts'

/** What a listener can do without, by the names that books give it. */
export const optionalKinds = {
  'page numbers': ['pagebreak'],
  notes: ['footnote', 'endnote', 'rearnote', 'note', 'annotation', 'noteref'],
} as const
export type OptionalKind = keyof typeof optionalKinds

export const kindsOf = (clips: Clip[]): OptionalKind[] =>
  (Object.keys(optionalKinds) as OptionalKind[]).filter((kind) =>
    clips.some((clip) => isOneOf(optionalKinds[kind], clip)),
  )

export const isSameClip = (a: Clip, b: Clip): boolean =>
  a.relativeUrl === b.relativeUrl &&
  a.start === b.start &&
  a.fragmentId === b.fragmentId &&
  a.textResource === b.textResource &&
  a.silent === b.silent

const isSameSentence = (a: Clip, b: Clip) =>
  a.fragmentId === b.fragmentId && a.textResource === b.textResource

/** The next sentence that the listener wants to hear, or the one before. */
export function clipBeside(
  clips: Clip[],
  from: Clip,
  step: 1 | -1,
  leftOut: string[] = [],
): Clip | undefined {
  let index = clips.findIndex((clip) => isSameClip(clip, from))
  const isPassedOver = (clip: Clip) =>
    isSameSentence(clip, from) ||
    isOneOf(leftOut, clip) ||
    (clip.linear === false && clip.textResource !== from.textResource)
  if (index < 0) return
  do index += step
  while (clips[index] && isPassedOver(clips[index]!))
  return clips[index]
}

/** A table, list or the like that can be left in the middle. */
export const partAround = ({ within = [] }: Clip): string | undefined => within[0]?.split(' ')[0]
/** What follows the innermost part that the sentence stands in. */
export function clipBehindPart(clips: Clip[], from: Clip, leftOut: string[] = []): Clip | undefined {
  const part = from.within?.[0] ?? ''
  const last = clips.findLast(({ within }) => within?.includes(part))
  return clipBeside(clips, last ?? from, 1, leftOut)
}

/** The first of the sentences without sound that stand between the one that was heard and the one that begins. */
export function silentBefore(
  clips: Clip[],
  last: Clip | undefined,
  begun: Clip,
  leftOut: string[] = [],
): Clip | undefined {
  const next = last && clipBeside(clips, last, 1, leftOut)
  let after = next
  while (after?.silent) after = clipBeside(clips, after, 1, leftOut)
  return next?.silent && after && isSameClip(after, begun) ? next : undefined
}

/** Where the voice begins for a page that reports this place: at its first sentence, or the next that the book has. */
export function clipOnPage(clips: Clip[], { href, locations = {} }: Locator): Clip | undefined {
  const { fragments = [], progression = 0, totalProgression = 0 } = locations
  const here = clips.filter(({ textResource }) => textResource === href)
  // the narration may begin a chapter elsewhere than its text
  if (progression === 0 && here[0]) return here[0]
  const begun = ({ locator }: Clip) => (locator?.locations?.progression ?? 0) <= progression + 1e-6
  return (
    here.find(({ fragmentId }) => fragmentId !== undefined && fragments.includes(fragmentId)) ??
    here.findLast(begun) ??
    here[0] ??
    clips.find(
      ({ locator, linear }) =>
        linear !== false && (locator?.locations?.totalProgression ?? 0) >= totalProgression,
    )
  )
}

/** A page that turns for the voice may show where it was a moment ago. */
const onItsWayMs = 1500
/**
 * What the voice does when the page shows a place without the sentence that is spoken: it follows a reader who has turned
 * there, and falls silent where nothing is narrated. The sentence may also have begun on the page before.
 */
export function afterTurn(
  clips: Clip[],
  spoken: Clip,
  place: Locator,
  spokenForMs: number,
): Clip | 'silence' | undefined {
  const onPage = clipOnPage(clips, place)
  if (onPage?.textResource !== place.href) return spokenForMs > onItsWayMs ? 'silence' : undefined
  const indexOf = (wanted: Clip) => clips.findIndex((clip) => isSameClip(clip, wanted))
  const ahead = indexOf(onPage) - indexOf(spoken)
  return ahead > 1 || (ahead < 0 && spokenForMs > onItsWayMs) ? onPage : undefined
}
