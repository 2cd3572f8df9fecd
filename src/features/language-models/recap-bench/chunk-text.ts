const RECAP_CHUNK_CHARS = 9000
const MIN_PASSAGE_CHARS = 300

const SENTENCE = /[^.!?]+[.!?]+["')\]]*\s*|[^.!?]+$/g

/** Returns the paragraph's sentences. Sentences longer than `size` are cut. */
function sentencePieces(paragraph: string, size: number): string[] {
  return (paragraph.match(SENTENCE) ?? [paragraph]).flatMap((match) => {
    const sentence = match.trim()
    return Array.from({ length: Math.ceil(sentence.length / size) }, (_, index) =>
      sentence.slice(index * size, (index + 1) * size),
    )
  })
}

/**
 * Joins very short passages with their neighbours, because a model invents a story for a single heading or scene break.
 */
function mergeSlightPassages(passages: readonly string[], threshold: number): string[] {
  const merged: string[] = []
  const endsSlight = () => merged.length > 0 && merged.at(-1)!.length < threshold
  for (const passage of passages) merged.push(endsSlight() ? `${merged.pop()}\n\n${passage}` : passage)
  if (merged.length > 1 && endsSlight()) merged.push(merged.splice(-2).join('\n\n'))
  return merged
}

/**
 * Divides a text into passages of at most about `size` characters, between paragraphs if possible, else between
 * sentences.
 */
export function chunkText(text: string, size = RECAP_CHUNK_CHARS): string[] {
  const passages: string[] = []
  function append(piece: string, separator: string) {
    const last = passages.at(-1)
    if (last === undefined || last.length + separator.length + piece.length > size) passages.push(piece)
    else passages[passages.length - 1] = last + separator + piece
  }
  for (const block of text.split(/\n\s*\n/)) {
    const paragraph = block.trim()
    if (paragraph.length > size) for (const piece of sentencePieces(paragraph, size)) append(piece, ' ')
    else if (paragraph) append(paragraph, '\n\n')
  }
  return mergeSlightPassages(passages, Math.min(MIN_PASSAGE_CHARS, Math.floor(size / 10)))
}
