import { escapeRegExp } from 'es-toolkit/string'
import type { Locator } from '#app/lib/publication/locator.ts'

export type TextRun = { text: string; emphasised: boolean }

/** Cuts the text at each occurrence of the query, whatever its case. */
export function highlightQuery(text: string, query: string): TextRun[] {
  if (!text || !query) return [{ text, emphasised: false }]
  return text
    .split(new RegExp(`(${escapeRegExp(query)})`, 'iu'))
    .map((run, index) => ({ text: run, emphasised: index % 2 === 1 }))
    .filter((run) => run.text)
}

/** Shorter texts aren't searched. */
export const SHORTEST_QUERY = 2

const LEAD_IN_LENGTH = 60

/** The end of the text before a match, from the start of a word where possible. */
export function leadIn(before: string): string {
  if (before.length <= LEAD_IN_LENGTH) return before
  const end = before.slice(-LEAD_IN_LENGTH)
  return `…${end.slice(Math.max(0, end.indexOf(' ', 1)))}`
}

/** The chapter and page of a place, as far as they are known. */
export const placeLine = ({ title, locations }: Locator): string =>
  [title, locations?.position && `Page ${locations.position}`].filter(Boolean).join(' · ')
