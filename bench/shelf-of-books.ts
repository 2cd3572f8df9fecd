import { randomBytes } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { epub, packTo } from '../test/epub.ts'
import { png } from '../test/media.ts'

/** Returns a random function that always has the same results for a seed. */
function numbersFrom(seed: number) {
  let state = seed + 1
  return (below: number) => {
    state = (state * 48271) % 2147483647
    return state % below
  }
}

const syllables = 'an be cor da el fi gor ha in ju ka lo mi nu or pa qui ra so ta um ve wi xa yo ze'.split(
  ' ',
)
const pick = numbersFrom(0)
/** Enough words that a text compresses to a third, like real ones. */
const words = Array.from({ length: 3000 }, () =>
  Array.from({ length: 1 + pick(4) }, () => syllables[pick(syllables.length)]).join(''),
)

/** Returns a chapter of about this many kilobytes. */
function chapter(number: number, kilobytes: number, next: (below: number) => number): string {
  let body = `<h1>Chapter ${number}</h1>`
  while (body.length < kilobytes * 1000)
    body += `<p id="p${body.length}">${Array.from({ length: 80 }, () => words[next(words.length)]).join(' ')}.</p>\n`
  return body
}

type Contents = { chapters: number; kilobytes: number; pictures: number; pictureKilobytes: number }
/** Most books are small. Of ten, one has many pictures and one a thousand pages. */
function contentsOf(number: number): Contents {
  if (number % 20 === 7) return { chapters: 300, kilobytes: 45, pictures: 2, pictureKilobytes: 100 }
  if (number % 10 === 3) return { chapters: 60, kilobytes: 15, pictures: 80, pictureKilobytes: 90 }
  return { chapters: 40 + (number % 5) * 10, kilobytes: 12, pictures: 12, pictureKilobytes: 75 }
}

/** Writes EPUBs of different sizes to the folder, with 3 MB and a hundred files on average. Returns their paths. */
export async function writeShelf(folder: string, count: number, firstSeed = 0): Promise<string[]> {
  mkdirSync(folder, { recursive: true })
  const paths: string[] = []
  for (let number = 0; number < count; number++) {
    const { chapters, kilobytes, pictures, pictureKilobytes } = contentsOf(number)
    const next = numbersFrom(firstSeed + number)
    const author = `Writer ${number % 30}`
    const path = join(folder, `${author} - Book ${firstSeed + number}.epub`)
    await packTo(
      path,
      epub({
        title: `Book ${firstSeed + number}`,
        metadata: `<dc:creator>${author}</dc:creator><dc:subject>Tales</dc:subject><dc:subject>Subject ${number % 7}</dc:subject>`,
        files: {
          'cover.png': {
            content: png(600, 900, [number * 6, 90, 120], [220, 160, number * 5]),
            item: 'id="cover" media-type="image/png" properties="cover-image"',
          },
          ...Object.fromEntries(
            Array.from({ length: pictures }, (_, at) => [
              `images/${at}.jpg`,
              {
                content: randomBytes(pictureKilobytes << 10),
                item: `id="picture${at}" media-type="image/jpeg"`,
              },
            ]),
          ),
        },
        pages: Array.from({ length: chapters }, (_, at) => ({
          name: `chapter-${at + 1}`,
          title: `Chapter ${at + 1}`,
          body: chapter(at + 1, kilobytes, next),
        })),
      }),
    )
    paths.push(path)
  }
  return paths
}
