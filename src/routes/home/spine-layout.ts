import type { HomeBookKind } from '#app/features/shelves/layouts.ts'

export const SPINE = {
  standHeight: 150,
  standWidths: [44, 47, 50],
  flatWidth: 112,
  flatHeight: 44,
  stackGap: 3,
  slipHeight: 113,
  slipWall: 4,
  slipVolume: 46,
  gap: 10,
}
export const SLIP_WIDTH = 3 * SPINE.slipWall + 2 * SPINE.slipVolume

/** Returns the width of a spine, which depends only on the title. */
export const standWidthFor = (title: string): number =>
  SPINE.standWidths[title.length % SPINE.standWidths.length]!

const MOST_PER_STACK = 3
/** Divides books into stacks whose sizes differ by at most one, the larger first. */
function evenStackSizes(count: number): number[] {
  const stacks = Math.ceil(count / MOST_PER_STACK)
  return Array.from(
    { length: stacks },
    (_, index) => Math.floor(count / stacks) + Number(index < count % stacks),
  )
}

type SpineGroup = { type: 'stand'; index: number } | { type: 'stack'; indices: number[] }

/** Groups neighbouring audiobooks into lying stacks. Every other book stands. */
export function spineGroups(kinds: readonly HomeBookKind[]): SpineGroup[] {
  const groups: SpineGroup[] = []
  const run: number[] = []
  const stackRun = () => {
    for (const size of evenStackSizes(run.length))
      groups.push({ type: 'stack', indices: run.splice(0, size) })
  }
  for (const [index, kind] of kinds.entries()) {
    if (kind === 'audio') run.push(index)
    else {
      stackRun()
      groups.push({ type: 'stand', index })
    }
  }
  stackRun()
  return groups
}

/** Returns null when a single word is too wide. */
function wrapEstimate(text: string, fontSize: number, maxWidth: number): string[] | null {
  const fits = (line: string) => line.length * 0.6 * fontSize <= maxWidth
  const lines: string[] = []
  for (const word of text.match(/\S+/g) ?? []) {
    if (!fits(word)) return null
    if (lines.length && fits(`${lines.at(-1)} ${word}`)) lines.push(`${lines.pop()} ${word}`)
    else lines.push(word)
  }
  return lines
}

/** Returns the largest font size with which the title fits in two lines, or null when there is none. */
export function spineTitleFit(text: string, length: number, thickness: number, z: number) {
  for (const fontSize of [12 * z, 11 * z, 10 * z]) {
    const allowed = Math.min(2, Math.max(1, Math.floor((thickness - 6) / Math.round(fontSize * 1.15))))
    const lines = wrapEstimate(text, fontSize, length)
    if (lines && lines.length <= allowed) return { lines, fontSize }
  }
  return null
}
