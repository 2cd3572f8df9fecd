import { plainDigit } from '#app/lib/text/comparable-text.ts'
import type { AbsMetadata } from './records.ts'

type SeriesEntry = { name: string; position: number | null }

function parseSequence(text: string | null | undefined): number | null {
  const sequence = text?.trim().replace(/\p{Nd}/gu, plainDigit) ?? ''
  return /^\d+(\.\d+)?$/.test(sequence) ? Number(sequence) : null
}

/** Reads an entry such as "Saga #2". */
function parseEntry(text: string): SeriesEntry {
  const [, name = text, sequence] = /^(.*?)(?<!\s)\s+#([^\s#]+)$/.exec(text.trim()) ?? []
  return { name: name.trim(), position: parseSequence(sequence) }
}

/** Splits a text at its commas. A name can contain commas too, so the longest part that is a known name is used. */
function splitAtKnownNames(text: string, knownNames: ReadonlySet<string>): SeriesEntry[] {
  const pieces = text.split(', ').filter((piece) => piece.trim())
  const entryOf = (start: number, end: number) => parseEntry(pieces.slice(start, end).join(', '))
  const entries = []
  for (let start = 0; start < pieces.length;) {
    let end = pieces.length
    while (end > start + 1 && !knownNames.has(entryOf(start, end).name)) end--
    entries.push(entryOf(start, end))
    start = end
  }
  return entries
}

/** Reads the series of a book, which lists contain as one text: "Saga #1, Other #2". */
export function parseAbsSeriesName(
  seriesName: string | null | undefined,
  knownNames?: ReadonlySet<string>,
): SeriesEntry[] {
  const text = seriesName?.trim() ?? ''
  const entries = knownNames?.size
    ? splitAtKnownNames(text, knownNames)
    : text.split(/,(?<=#[^\s,#]+,)\s+/).map(parseEntry)
  return entries.filter(({ name }) => name)
}

export function absItemSeries(
  { series, seriesName }: AbsMetadata,
  knownNames?: ReadonlySet<string>,
): SeriesEntry[] {
  if (!Array.isArray(series) || !series.length) return parseAbsSeriesName(seriesName, knownNames)
  return series
    .map(({ name, sequence }) => ({ name: name?.trim() ?? '', position: parseSequence(sequence) }))
    .filter(({ name }) => name)
}
