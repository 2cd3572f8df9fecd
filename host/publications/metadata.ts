import type { Localized, Manifest, Presentation } from './manifest.ts'
import { all, oneLine, type Tag, textOf } from './xml.ts'

type Metadata = Manifest['metadata']

const rightToLeftLanguage = /^(ar|arc|ckb|dv|fa|he|iw|ks|ps|sd|syr|ug|ur|yi|ji)\b|^(ku|pa|az)-arab\b/i
const rightToLeftLetter =
  /(?=\p{L})[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc\u{10800}-\u{10fff}\u{1e800}-\u{1efff}]/u

/**
 * Returns whether a text looks the same in both directions: only punctuation at its ends or letters of the other
 * direction would move.
 */
const looksTheSame = (text: string) =>
  /^\p{L}(.*[\p{L}\p{M}\p{N}])?$/su.test(text) && !rightToLeftLetter.test(text)

/** Adds a direction mark if the book's direction differs from that of the first letter, which labels use. */
export function withDirection(text: string, direction: string | undefined): string {
  const letter = /\p{L}/u.exec(text)?.[0]
  if (!letter || looksTheSame(text)) return text
  const shown = rightToLeftLetter.test(letter) ? 'rtl' : 'ltr'
  if (direction === 'rtl' && shown === 'ltr') return '\u200f' + text
  if (direction === 'ltr' && shown === 'rtl') return '\u200e' + text
  return text
}

/** Gives access to the metadata's elements and to the `meta` elements that refine them. */
function openMetadata(packageTag: Tag, metadata: Tag | undefined) {
  const tags = metadata ? [...all(metadata, 'meta', ...described)] : []
  const metas = tags.filter(({ name }) => name === 'meta')
  const refining = Map.groupBy(metas, ({ attributes }) => attributes.refines?.replace(/^#/, '') ?? '')
  const named = (name: string) => tags.filter((tag) => tag.name === name && textOf(tag))
  const languages = named('language').map(textOf)

  const refinements = (tag: Tag, property: string) =>
    tag.attributes.id
      ? (refining.get(tag.attributes.id) ?? []).filter(({ attributes }) => attributes.property === property)
      : []
  /** Returns all values of a property of the whole book. */
  const allStated = (property: string) =>
    (refining.get('') ?? []).filter(({ attributes }) => attributes.property === property).map(textOf)

  function text(tag: Tag): string {
    const plain = textOf(tag)
    // Some packages contain the direction of their pages, which isn't meant for texts
    const general = rightToLeftLetter.test(plain) ? packageTag.attributes.dir : undefined
    return withDirection(plain, tag.attributes.dir ?? general)
  }

  return {
    languages,
    named,
    refinements,
    refined: (tag: Tag, property: string) => textOf(refinements(tag, property)[0]),
    allStated,
    stated: (property: string) => allStated(property)[0] ?? '',
    /** Returns the value of a `meta` element of EPUB 2. */
    older: (name: string) => metas.find(({ attributes }) => attributes.name === name)?.attributes.content,
    localized: (tag: Tag): Localized => {
      const others = refinements(tag, 'alternate-script').filter(({ attributes }) => attributes.lang)
      if (!others.length) return text(tag)
      const own = tag.attributes.lang ?? packageTag.attributes.lang ?? languages[0] ?? 'und'
      return {
        [own]: text(tag),
        ...Object.fromEntries(others.map((other) => [other.attributes.lang!, text(other)])),
      }
    },
  }
}
type MetadataReader = ReturnType<typeof openMetadata>

function readPeople({ named, refinements, refined, localized, allStated }: MetadataReader) {
  const people = [...named('creator'), ...named('contributor')].map((tag) => {
    const roles = [...new Set(refinements(tag, 'role').map(textOf))]
    const sortAs = refined(tag, 'file-as') || tag.attributes['file-as']
    return {
      creator: tag.name === 'creator',
      roles: roles.length ? roles : tag.attributes.role ? [tag.attributes.role.toLowerCase()] : [],
      person: { name: localized(tag), ...(sortAs && { sortAs }) },
    }
  })
  const inRole = (role: string) =>
    people.filter(({ roles }) => roles.includes(role)).map(({ person }) => person)
  const withRole = ({ person, roles }: (typeof people)[number]) => ({
    ...person,
    ...(roles.length && { role: roles.length > 1 ? roles : roles[0] }),
  })
  const authors = people.filter(({ creator, roles }) => roles.includes('aut') || (creator && !roles.length))
  const others = people.filter(
    (one) => !authors.includes(one) && !one.roles.includes('nrt') && !one.roles.includes('trl'),
  )
  // An anthology may have only an editor
  const fallbackAuthors = authors.length ? [] : others.filter(({ creator }) => creator)
  const narrators = inRole('nrt')
  return {
    author: authors.length ? authors.map(({ person }) => person) : fallbackAuthors.map(withRole),
    narrator: narrators.length ? narrators : allStated('media:narrator').map((name) => ({ name })),
    translator: inRole('trl'),
    contributor: others.filter((one) => !fallbackAuthors.includes(one)).map(withRole),
  }
}

function readSeries({ named, refined, older }: MetadataReader) {
  const series = named('meta')
    .filter(({ attributes }) => attributes.property === 'belongs-to-collection')
    .map((tag) => ({
      name: textOf(tag),
      type: refined(tag, 'collection-type'),
      position: numberIn(refined(tag, 'group-position')),
    }))
    .filter(({ type, position }) => type === 'series' || (!type && position !== undefined))
    .map(({ name, position }) => ({ name, ...(position !== undefined && { position }) }))
  const calibreSeries = older('calibre:series')
  if (series.length || !calibreSeries) return series
  const position = numberIn(older('calibre:series_index'))
  return [{ name: oneLine(calibreSeries), ...(position !== undefined && { position }) }]
}

/** Reads the metadata of the package document, in both versions of the format. */
export function readMetadata(packageTag: Tag, metadata: Tag | undefined, spine: Tag): Metadata {
  const reader = openMetadata(packageTag, metadata)
  const { languages, named, refined, stated, older, localized } = reader

  // According to the format, the first is the main title, whatever is said about the others
  const [title, ...otherTitles] = named('title')
  const otherTitle = (type: string) => otherTitles.find((tag) => refined(tag, 'title-type') === type)
  const subtitle = otherTitle('subtitle') ?? otherTitle('main')

  const identifiers = named('identifier')
  const identifier =
    identifiers.find(({ attributes }) => attributes.id === packageTag.attributes['unique-identifier']) ??
    identifiers[0]
  const dates = named('date')
  const published = dates.find(({ attributes }) => attributes.event === 'publication') ?? dates[0]
  const series = readSeries(reader)
  const direction = spine.attributes['page-progression-direction']
  const writing = older('primary-writing-mode')
  const activeClass = stated('media:active-class')
  const playbackActiveClass = stated('media:playback-active-class')

  return withoutEmpty({
    title: title ? localized(title) : '',
    subtitle: subtitle && localized(subtitle),
    description: named('description').map(textOf)[0],
    identifier: textOf(identifier),
    language: languages.length > 1 ? languages : languages[0],
    published: textOf(published),
    modified: stated('dcterms:modified'),
    publisher: named('publisher').map(textOf),
    ...readPeople(reader),
    subject: [...new Set(named('subject').map(textOf))],
    belongsTo: series.length ? { series } : undefined,
    duration: clockSeconds(stated('media:duration')),
    readingProgression:
      direction === 'rtl' || direction === 'ltr'
        ? direction
        : rightToLeftLanguage.test(languages[0] ?? '') || writing?.endsWith('-rl')
          ? 'rtl'
          : 'ltr',
    presentation: withoutEmpty({
      ...presentationOf((property) => stated('rendition:' + property)),
      ...(older('fixed-layout') === 'true' && { layout: 'fixed' as const }),
      viewport: viewportIn(stated('rendition:viewport') || older('original-resolution')),
    }),
    mediaOverlay:
      activeClass || playbackActiveClass ? withoutEmpty({ activeClass, playbackActiveClass }) : undefined,
  })
}
const described = [
  'title',
  'creator',
  'contributor',
  'subject',
  'description',
  'identifier',
  'language',
  'publisher',
  'date',
]

const numberIn = (text: string | undefined) => {
  const number = parseFloat(text ?? '')
  return Number.isFinite(number) ? number : undefined
}
const viewportIn = (text: string | undefined) => {
  const [, width, height] = /(?<!\d)(\d+)\D+(\d+)/.exec(text ?? '') ?? []
  return width && height ? { width: +width, height: +height } : undefined
}
function withoutEmpty<T extends object>(record: T): T {
  const kept = Object.entries(record).filter(
    ([key, value]) =>
      key === 'title' || !(value === undefined || value === '' || (Array.isArray(value) && !value.length)),
  )
  return Object.fromEntries(kept) as T
}

const allowed = {
  flow: ['auto', 'paginated', 'scrolled-continuous', 'scrolled-doc'],
  spread: ['auto', 'none', 'landscape', 'both'],
  orientation: ['auto', 'landscape', 'portrait'],
}
/** Reads the layout of the whole book or of one chapter, which have the same properties. */
export function presentationOf(valueOf: (property: string) => string | undefined): Presentation {
  const layout = valueOf('layout')
  const found: Record<string, string> = {}
  if (layout === 'pre-paginated') found.layout = 'fixed'
  if (layout === 'reflowable') found.layout = 'reflowable'
  for (const [property, values] of Object.entries(allowed)) {
    // A spread in portrait orientation only is no longer supported by the format
    const value = valueOf(property)?.replace(/^portrait$/, property === 'spread' ? 'both' : 'portrait')
    if (value && values.includes(value)) found[property] = value
  }
  return found
}

/** Reads times such as "0:12:30.5", "12.5s", "200ms", "1.5min", "2h" or plain seconds. */
export function clockSeconds(text: string | undefined): number | undefined {
  const clock = text?.trim().replace(/^npt=/, '')
  if (!clock) return undefined
  const [, amount, unit] = /^([\d.]+)\s*(ms|s|min|h)$/.exec(clock) ?? []
  const units = { ms: 0.001, s: 1, min: 60, h: 3600 }
  const seconds = amount
    ? +amount * units[unit as keyof typeof units]
    : clock.split(':').reduce((sum, part) => sum * 60 + +part, 0)
  return Number.isFinite(seconds) && seconds >= 0 ? Math.round(seconds * 1e6) / 1e6 : undefined
}
