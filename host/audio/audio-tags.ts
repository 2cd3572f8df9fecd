import { maxBy } from 'es-toolkit/array'
import { sumBy } from 'es-toolkit/math'
import type { IAudioMetadata } from 'music-metadata'
import { comparableLetters, comparableText } from '#app/lib/text/comparable-text.ts'

/*
 * Older MP3s have texts in the encoding of their maker's computer, which are read as Western European: "Чайка" is then
 * "×àéêà".
 */
const bytesOf = (text: string) => Uint8Array.from(text, (sign) => sign.charCodeAt(0))
const isOneByteEach = (text: string) => /^[\0-\xff]*$/.test(text)
/** Western European texts have fewer letters that aren't ASCII. */
function isMisread(text: string): boolean {
  const foreign = text.match(/[\x80-\xff]/g)?.length ?? 0
  return isOneByteEach(text) && foreign > 2 && foreign > text.replace(/[\s\d]/g, '').length * 0.4
}
const isRussian = (text: string) =>
  /[а-яё]{3}/i.test(text) &&
  text.match(/\p{L}+/gu)!.every((word) => /^(?:[А-ЯЁ]?[а-яё]+|[А-ЯЁ]+|[A-Za-z]+)$/.test(word))
const ENCODINGS: { name: string; bytes: RegExp; fits: (text: string) => boolean }[] = [
  { name: 'utf-8', bytes: /./, fits: (text) => text !== '' },
  // Of these bytes, only dots, quotation marks and dashes are usual in Russian
  { name: 'windows-1251', bytes: /^[^\x80-\x83\x86-\x92\x98-\x9f]*$/, fits: isRussian },
  { name: 'gbk', bytes: /^(?:[\xa1-\xfe]{2}|[\0-\x7f])*$/, fits: (text) => /\p{Script=Han}/u.test(text) },
  {
    name: 'shift_jis',
    bytes: /[\x80-\x9f]/,
    fits: (text) => /[\p{scx=Han}\p{scx=Hiragana}]/u.test(text) && !/[\uff61-\uff9f]/.test(text),
  },
]
function decodeAs(encoding: string, text: string): string | null {
  try {
    return new TextDecoder(encoding, { fatal: true }).decode(bytesOf(text))
  } catch {
    return null
  }
}

const OLD_ENCODINGS =
  'windows-1252 windows-1250 windows-1251 windows-1253 windows-1254 windows-1255 windows-1256 windows-1257 windows-1258 windows-874 gbk big5 shift_jis euc-kr utf-8'.split(
    ' ',
  )
const vietnameseTones = /(?<=[aeiouyăâêôơư])[\u0300-\u0323]/gi
/** Returns the encoding in which most foreign words of a text are also in the names of the file and its folder. */
function encodingLike(names: string, text: string): string | undefined {
  const letters = comparableLetters(names)
  /** Names may lack an accent, but not a whole letter: "a_os" isn't "aٌos", but what is left of "años". */
  const isInNames = (word: string) => {
    const compared = comparableText(word)
    const length = word.replace(vietnameseTones, '').length
    return compared.length > 1 && compared.length >= length && letters.includes(compared)
  }
  const lettersInNames = (encoding: string) => {
    const words = decodeAs(encoding, text)?.match(/[\p{L}\p{M}]+/gu) ?? []
    return sumBy(words, (word) => (/[^a-z]/i.test(word) && isInNames(word) ? word.length : 0))
  }
  const best = maxBy(OLD_ENCODINGS, lettersInNames)!
  return lettersInNames(best) ? best : undefined
}

export type TextReader = (text: string | null | undefined) => string | null
/**
 * Returns a function that makes this file's texts readable. Its result is null for those that can't be. `names` are those
 * of the file and its folder.
 */
export function textReader({ common }: IAudioMetadata, names: string): TextReader {
  const texts = [common.title, common.album, common.artist].filter((text) => !!text && isOneByteEach(text))
  const misread = texts.filter((text) => isMisread(text!)).join(' ')
  const named = /[\x80-\xff]/.test(texts.join('')) ? encodingLike(names, texts.join(' ')) : undefined
  const encoding = ENCODINGS.find(
    ({ name, bytes, fits }) => bytes.test(misread) && fits(decodeAs(name, misread) ?? ''),
  )
  return (text) => {
    if (!text || !isOneByteEach(text)) return text?.normalize() ?? null
    const found = named ? decodeAs(named, text) : null
    if (found !== null) return found.normalize()
    if (!isMisread(text)) return decodeAs('windows-1252', text)
    return encoding ? decodeAs(encoding.name, text) : /[\x80-\x9f]/.test(text) ? null : text
  }
}

/** What programs write where they know no album or artist. */
const NO_NAME =
  /^\[?(?:unknown(?: (?:album|artist|author))?(?: \(.*)?|untitled|audio ?books?|unbekannte[rs] (?:album|interpret)|hörbuch|(?:album|artiste) inconnu|неизвестный (?:альбом|исполнитель)|аудиокнига|不明な(?:アルバム|アーティスト)|未知(?:专辑|艺术家))\]?$/i
const unlessUnknown = (text: string | null) => (text && NO_NAME.test(text.trim()) ? null : text)

export function albumAndArtistOf(
  { common: { album, artist, albumartist } }: IAudioMetadata,
  read: TextReader,
) {
  return {
    album: unlessUnknown(read(album)),
    artist: unlessUnknown(read(artist)) ?? unlessUnknown(read(albumartist)),
  }
}

const tagsOf = ({ native }: IAudioMetadata) => Object.values(native).flat()

/** Audiobooks name their narrator in a tag of its own, or else as the composer. */
export function narratorOf(audio: IAudioMetadata, read: TextReader): string | null {
  const own = tagsOf(audio).find(({ id }) => /(^|:)(narrator|©nrt)$/i.test(id))?.value
  return read(typeof own === 'string' ? own : audio.common.composer?.join(', '))
}

type Chapter = { start: number; title: string }
const seconds = (time: string) => time.split(':').reduce((sum, part) => sum * 60 + Number(part), 0)

/** Ogg files have chapters as plain tags: CHAPTER001=00:01:30.000, CHAPTER001NAME=One. */
function plainChaptersOf(audio: IAudioMetadata): Chapter[] {
  const tags = new Map(tagsOf(audio).map(({ id, value }) => [id.toUpperCase(), String(value)]))
  return [...tags]
    .filter(([id]) => /^CHAPTER\d+$/.test(id))
    .map(([id, time]) => ({ start: seconds(time), title: tags.get(`${id}NAME`) ?? '' }))
    .filter(({ start }) => Number.isFinite(start))
}

/** The chapters in order, with their starts in seconds. A chapter without a name has an empty title. */
export function chaptersOf(audio: IAudioMetadata, read: TextReader): Chapter[] {
  const named = audio.format.chapters?.map(({ start, timeScale = 1, title }) => ({
    start: start / timeScale,
    title: read(title) ?? '',
  }))
  return (named ?? plainChaptersOf(audio)).toSorted((a, b) => a.start - b.start)
}
