import { foldText } from '#app/lib/fold-text.ts'

/* Ranks books for a search. */

/** Punctuation is ignored: sources write it in many ways, and readers leave it out. */
export const punctuation = /[!-*,-/:;=^_`{}~\u2013\u2014\u2018\u2019\u201C\u201D\u2026\u2032\u2033]/g

export const normalizeToken = (text: string): string => foldText(text).replace(punctuation, '')
export const normalizeSearchTerms = (terms: readonly string[]): string[] =>
  terms.map((term) => normalizeToken(term).trim()).filter(Boolean)

export const fieldTokens = (text: string): string[] => normalizeToken(text).split(/\s+/).filter(Boolean)

/** A whole word counts 1, a part of one its share of the word. A field that lacks any of the terms counts nothing. */
export function scoreField(tokens: readonly string[], terms: readonly string[]): number {
  const scores = terms.map((term) =>
    tokens.reduce((sum, token) => sum + (token.includes(term) ? term.length / token.length : 0), 0),
  )
  return scores.every(Boolean) ? scores.reduce((sum, score) => sum + score, 0) : 0
}

export const namesOf = (rows: readonly { name: string }[]): string => rows.map(({ name }) => name).join(' ')

/** The texts in which a search looks for a book. The names of each kind are one text. */
export type BookWords = { title: string; authors: string; series: string; tags: string }

/** Only a field that has all terms counts. */
export function scoreWords({ title, authors, series, tags }: BookWords, terms: readonly string[]): number {
  const score = (text: string) => scoreField(fieldTokens(text), terms)
  return score(title) + score(authors) + score(series) * 0.75 + score(tags) * 0.5
}
