import { describe, expect, test } from 'vitest'
import { clockSeconds, readMetadata, withDirection } from './metadata.ts'
import { searchable, matches } from './search.ts'
import { first, parseXml } from './xml.ts'

const read = (metadata: string, attributes = '', spine = '') => {
  const root = parseXml(`<package ${attributes}><metadata>${metadata}</metadata><spine ${spine}/></package>`)
  return readMetadata(first(root, 'package')!, first(root, 'metadata'), first(root, 'spine')!)
}

test.each([
  [
    'the first title, whatever another is called',
    `<dc:title id="s">A  Voyage</dc:title><dc:title id="m">The
    Sea</dc:title><meta refines="#s" property="title-type">subtitle</meta><meta refines="#m" property="title-type">main</meta>`,
    { title: 'A Voyage', subtitle: 'The Sea' },
  ],
  [
    'a series title between the title and its subtitle',
    `<dc:title>The Sea</dc:title><dc:title id="c">Tides</dc:title><dc:title id="s">A Voyage</dc:title>
    <meta refines="#c" property="title-type">collection</meta><meta refines="#s" property="title-type">subtitle</meta>`,
    { title: 'The Sea', subtitle: 'A Voyage' },
  ],
  [
    'who reads aloud, where only the narration says it',
    '<meta property="media:narrator">Joe Speaker</meta><meta property="media:narrator">Ann Other</meta>',
    { narrator: [{ name: 'Joe Speaker' }, { name: 'Ann Other' }] },
  ],
  [
    'a title in two scripts, its own first',
    '<dc:title id="t" xml:lang="ja">海</dc:title><meta refines="#t" property="alternate-script" xml:lang="en">Sea</meta>',
    { title: { ja: '海', en: 'Sea' } },
  ],
  [
    'the older way of roles, series and layout',
    `<dc:creator opf:role="aut" opf:file-as="Writer, A">A Writer</dc:creator><dc:creator opf:role="ill">B</dc:creator>
    <dc:contributor opf:role="nrt">C</dc:contributor><meta name="calibre:series" content="Tides"/>
    <meta name="calibre:series_index" content="1.5"/><meta name="fixed-layout" content="true"/>`,
    {
      author: [{ name: 'A Writer', sortAs: 'Writer, A' }],
      contributor: [{ name: 'B', role: 'ill' }],
      narrator: [{ name: 'C' }],
      belongsTo: { series: [{ name: 'Tides', position: 1.5 }] },
      presentation: { layout: 'fixed' },
    },
  ],
  [
    'an editor where nobody else is named',
    '<dc:creator id="e">E</dc:creator><meta refines="#e" property="role">edt</meta>',
    { author: [{ name: 'E', role: 'edt' }] },
  ],
  [
    'names in the form that a Mac writes',
    '<dc:title>Йогурт</dc:title><dc:creator>Élodie</dc:creator>'.normalize('NFD'),
    { title: 'Йогурт', author: [{ name: 'Élodie' }] },
  ],
  ['no metadata at all', '', { title: '', readingProgression: 'ltr' }],
])('%s', (_, metadata, expected) => expect(read(metadata)).toMatchObject(expected))

test.each([
  ['<dc:title>Hello!</dc:title>', 'Hello!'],
  ['<dc:title dir="rtl">草枕</dc:title>', '草枕'],
  ['<dc:title>EPUB: מכתבים</dc:title>', '\u200fEPUB: מכתבים'],
  ['<dc:title dir="rtl">Hello!</dc:title>', '\u200fHello!'],
])('in a package from right to left, %s is shown as %s', (metadata, title) =>
  expect(read(metadata, 'dir="rtl"').title).toBe(title),
)

test.each([
  ['<dc:language>ar-EG</dc:language>', '', 'rtl'],
  ['<dc:language>ar</dc:language>', 'page-progression-direction="ltr"', 'ltr'],
  ['<dc:language>ja</dc:language><meta name="primary-writing-mode" content="vertical-rl"/>', '', 'rtl'],
  ['<dc:language>ja</dc:language>', 'page-progression-direction="default"', 'ltr'],
])('pages of %s %s run %s', (metadata, spine, direction) =>
  expect(read(metadata, '', spine).readingProgression).toBe(direction),
)

test.each([
  ['EPUB: מכתבים', 'rtl', '\u200fEPUB: מכתבים'],
  ['מכתבים EPUB', 'ltr', '\u200eמכתבים EPUB'],
  ['מכתבים EPUB', 'rtl', 'מכתבים EPUB'],
  ['Letters!', 'rtl', '\u200fLetters!'],
  ['Chapter 1', 'rtl', 'Chapter 1'],
  ['1984', 'rtl', '1984'],
  ['EPUB: מכתבים', undefined, 'EPUB: מכתבים'],
])('%s, stated %s', (text, direction, shown) => expect(withDirection(text, direction)).toBe(shown))

test.each([
  ['0:12:30.5', 750.5],
  ['12.5s', 12.5],
  ['200ms', 0.2],
  ['1.5min', 90],
  ['npt=7', 7],
  ['', undefined],
  ['soon', undefined],
])('%s is %s seconds', (clock, seconds) => expect(clockSeconds(clock)).toBe(seconds))

describe('Search finds what a reader means', () => {
  test.each([
    ['Crème  brûlée', 'creme brulee', 'Crème  brûlée'],
    ['the cafe\u0301s', 'CAFÉ', 'cafe\u0301'],
    ['It’s “here”', `it's "here"`, 'It’s “here”'],
    ['light\u00adhouse', 'lighthouse', 'light\u00adhouse'],
    ['a ﬁsh', 'fi', 'ﬁ'],
    ['Un cœur à Łódź', 'coeur a lodz', 'cœur à Łódź'],
    ['שָׁלוֹם', 'שלום', 'שָׁלוֹם'],
    ['𝄞 clef', 'clef', 'clef'],
    ['line\n   break', 'line break', 'line\n   break'],
  ])('%s: %s', (text, sought, found) => {
    const [match] = matches(searchable(text), searchable(sought).letters)
    expect(text.slice(...match!)).toBe(found)
  })
  test.each([
    // These marks make a different word
    ['かき', 'がき'],
    ['각', '가'],
    ['lighthouse', 'lighthouses'],
  ])('%s is not %s', (text, sought) =>
    expect([...matches(searchable(text), searchable(sought).letters)]).toEqual([]),
  )
})
