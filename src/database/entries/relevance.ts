import { foldText } from '#app/lib/text/comparable-text.ts'

/* Ranks books for a search. */

export const normalizeSearchTerms = (terms: readonly string[]): string[] =>
  terms.map((term) => foldText(term).trim()).filter(Boolean)

export const fieldTokens = (text: string): string[] => foldText(text).split(/\s+/).filter(Boolean)

/** A whole word counts 1, a part of one its share of the word. A field that lacks any of the terms counts nothing. */
export function scoreField(tokens: readonly string[], terms: readonly string[]): number {
  const scores = terms.map((term) =>
    tokens.reduce((sum, token) => sum + (token.includes(term) ? term.length / token.length : 0), 0),
  )
  return scores.every(Boolean) ? scores.reduce((sum, score) => sum + score, 0) : 0
}

export const namesOf = (rows: readonly { name: string }[]): string => rows.map(({ name }) => name).join(' ')

/** The texts by which a search ranks a book. The names of each kind are one text. */
export type BookWords = { title: string; authors: string; series: string; tags: string }

/** Only a field that has all terms counts. */
export function scoreWords({ title, authors, series, tags }: BookWords, terms: readonly string[]): number {
  const score = (text: string) => scoreField(fieldTokens(text), terms)
  return score(title) + score(authors) + score(series) * 0.75 + score(tags) * 0.5
}
