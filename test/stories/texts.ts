import { range } from 'es-toolkit/math'
import { epub, type Epub } from '../epub.ts'
import { CHAPTERS, type Copy, type Entry, SENTENCE_SECONDS, sentencesOf, trackFile } from './books.ts'

const LETTERS = 9000
const POCKET_LETTERS = 6500

/** The text of a copy, with its narration if it is a readaloud. Its chapters are equally long, unlike those of the recording. */
export function textOf({ formats, isPocketEdition }: Copy, entry: Entry): Epub {
  const isNarrated = formats.includes('readaloud')
  const numbersOf = (chapter: number) => range(sentencesOf(entry, chapter))
  const bodyOf = (chapter: number) => {
    const numbers = numbersOf(chapter)
    const length = Math.floor((isPocketEdition ? POCKET_LETTERS : LETTERS) / numbers.length)
    return numbers
      .map((number) => {
        const [before, after] = [`<p><span id="s${number}">`, '.</span></p>']
        const letters = length - before.length - after.length
        const text = `Sentence ${number} tells of a harbour, a tide, a letter and a lamp that nobody had lit`
        return before + text.slice(0, letters).padEnd(letters, ' and so on') + after
      })
      .join('')
  }
  const nameOf = (file: string) => file.replace('EPUB/', '')
  const overlayOf = (chapter: number) => {
    const audio = nameOf(trackFile(entry, chapter))
    const pairs = numbersOf(chapter).map(
      (number) => `<par><text src="chapter-${chapter + 1}.xhtml#s${number}"/>
<audio src="${audio}" clipBegin="${number * SENTENCE_SECONDS}s" clipEnd="${(number + 1) * SENTENCE_SECONDS}s"/></par>`,
    )
    return {
      [`overlay-${chapter}.smil`]: {
        content: `<smil xmlns="http://www.w3.org/ns/SMIL" version="3.0"><body>${pairs.join('')}</body></smil>`,
        item: `id="overlay-${chapter}" media-type="application/smil+xml"`,
      },
      [audio]: { content: 'sound', item: `id="audio-${chapter}" media-type="audio/mpeg"` },
    }
  }
  return epub({
    title: entry.name,
    pages: range(CHAPTERS).map((chapter) => ({
      name: `chapter-${chapter + 1}`,
      title: `Chapter ${chapter + 1}`,
      body: bodyOf(chapter),
      ...(isNarrated && { item: `media-overlay="overlay-${chapter}"` }),
    })),
    files: isNarrated ? Object.assign({}, ...range(CHAPTERS).map(overlayOf)) : {},
  })
}
