import { clamp } from 'es-toolkit/math'
import type { Locator } from '#app/lib/publication/locator.ts'

const wordsOf = (text = '') => text.split(/\s+/).filter(Boolean)

/** Whether the sentence that the voice started with is the one in which the selection begins. */
export function speakStartedAtSelection(
  selection: Pick<Locator, 'text'>,
  started: Pick<Locator, 'text'>,
): boolean {
  const spoken = wordsOf(started.text?.highlight)
  const probe = wordsOf(selection.text?.highlight).slice(0, clamp(spoken.length, 1, 6))
  if (!probe[0] || !spoken.includes(probe[0])) return false
  const run = [...wordsOf(selection.text?.before).slice(-3), ...probe]
  const context = [...wordsOf(started.text?.before), ...spoken, ...wordsOf(started.text?.after)]
  return ` ${context.join(' ')} `.includes(` ${run.join(' ')} `)
}
