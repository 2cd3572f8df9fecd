import { type AnalysisSpeaker, sortedSpeakers, speakerGender } from './analysis.ts'
import { findQuotations, isSpeech, quotationKey, quotationWords } from './quotations.ts'
import type { Gender } from './roles.ts'

/* Builds the language model's requests for a chapter, and parses its answers. */

/** In `text`, each spoken quotation has a mark such as [Q1] before it. */
export type AnalysisPassage = { text: string; quotes: { n: number; key: string; text: string }[] }
export type Attribution = { n: number; name: string | null; gender: Gender }

const PASSAGE_CHARS = 2400
const PASSAGE_QUOTES = 24
const NAMES_IN_PROMPT = 12
const NAME_LENGTH = 40
const NO_NAMES = new Set([
  '',
  'unknown',
  'none',
  'n/a',
  'na',
  'narrator',
  'unnamed',
  'someone',
  'nobody',
  '?',
])

export const ANALYSIS_INSTRUCTIONS = [
  'You read passages from a novel and say who speaks each line of dialogue.',
  'Each line of dialogue in the passage starts with a mark like [Q1].',
  "For every mark, answer one line: the mark, the speaker's name, and male or female.",
  'Write exactly: Q1 | name | male',
  'Use the name the story uses for the character.',
  'If the speaker is not named, write unknown for the name.',
  'If you cannot tell whether the speaker is male or female, write unknown.',
  'Answer only with those lines.',
].join('\n')

/** Divides paragraphs into passages. A paragraph is never split, and a passage without speech is left out. */
export function buildPassages(paragraphs: readonly string[], limit = PASSAGE_CHARS): AnalysisPassage[] {
  const passages: { lines: string[]; quotes: AnalysisPassage['quotes']; size: number }[] = []
  for (const whole of paragraphs) {
    const paragraph = whole.slice(0, limit)
    const spoken = findQuotations(paragraph).filter(({ start, end }) => isSpeech(paragraph.slice(start, end)))
    let passage = passages.at(-1)
    if (
      !passage ||
      passage.size + paragraph.length > limit ||
      passage.quotes.length + spoken.length > PASSAGE_QUOTES
    ) {
      passage = { lines: [], quotes: [], size: 0 }
      passages.push(passage)
    }
    let line = ''
    let copied = 0
    for (const { start, end } of spoken) {
      const n = passage.quotes.length + 1
      const quotation = paragraph.slice(start, end)
      passage.quotes.push({ n, key: quotationKey(quotation), text: quotationWords(quotation) })
      line += `${paragraph.slice(copied, start)}[Q${n}]`
      copied = start
    }
    passage.lines.push(line + paragraph.slice(copied))
    passage.size += paragraph.length + 1
  }
  return passages
    .filter(({ quotes }) => quotes.length)
    .map(({ lines, quotes }) => ({ text: lines.join('\n'), quotes }))
}

export function passagePrompt({ text, quotes }: AnalysisPassage, speakers: AnalysisSpeaker[] = []): string {
  const names = sortedSpeakers({ speakers })
    .filter(({ name }) => name)
    .slice(0, NAMES_IN_PROMPT)
    .map((speaker) =>
      speakerGender(speaker) === 'unknown' ? speaker.name : `${speaker.name} (${speakerGender(speaker)})`,
    )
  const cast = names.length ? [`Characters so far: ${names.join(', ')}`, ''] : []
  return [...cast, 'Passage:', text, '', 'Marks to answer:', quotes.map(({ n }) => `Q${n}`).join(', ')].join(
    '\n',
  )
}

export const answerTokens = ({ quotes }: AnalysisPassage): number => Math.min(800, 40 + 16 * quotes.length)

function readName(field: string): string | null {
  const name = field
    .trim()
    .replace(/^["'“”‘’*_]+|["'“”‘’*_.]+$/g, '')
    .trim()
  return name.length > NAME_LENGTH || NO_NAMES.has(name.toLowerCase()) ? null : name
}

function readGender(field: string): Gender {
  if (/^\s*(male|man|boy|he|m)\b/i.test(field)) return 'male'
  return /^\s*(female|woman|girl|she|f)\b/i.test(field) ? 'female' : 'unknown'
}

/** Only the first answer for a mark is used. */
export function parseAttributions(answer: string, quoteCount: number): Attribution[] {
  const found = new Map<number, Attribution>()
  for (const line of answer.split(/\r?\n/)) {
    const [, mark, rest = ''] = /Q\s*(\d+)\s*\]?\s*[|:–—-]\s*(.*)/i.exec(line) ?? []
    const n = Number(mark)
    const [name = '', gender = ''] = rest.split('|')
    if (n >= 1 && n <= quoteCount && !found.has(n))
      found.set(n, { n, name: readName(name), gender: readGender(gender) })
  }
  return [...found.values()].toSorted((a, b) => a.n - b.n)
}
