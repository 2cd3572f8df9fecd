import type { BookFiles } from './files.ts'
import type { ContentsEntry, Manifest } from './manifest.ts'
import { withDirection } from './metadata.ts'
import type { PackageDocument } from './package-document.ts'
import { words } from './package-items.ts'
import { all, childrenOf, first, oneLine, parseXml, type Tag, textOf } from './xml.ts'

/** Returns the text of an entry, or the description of a picture, which some tables of contents use. */
const labelOf = (tag: Tag): string =>
  oneLine(
    tag.children
      .map((child) => {
        if (typeof child === 'string') return child
        const { alt, title } = child.attributes
        return child.name === 'img' ? alt || title || '' : labelOf(child)
      })
      .join(''),
  ) ||
  tag.attributes['aria-label'] ||
  tag.attributes.title ||
  ''

type Link = (from: string, link: string | undefined) => string | undefined

const entry = (title: string, href: string | undefined, children: ContentsEntry[] = []): ContentsEntry => ({
  title,
  ...(href && { href }),
  ...(children.length && { children }),
})

function navigationEntries(
  list: Tag,
  from: string,
  link: Link,
  direction: string | undefined,
): ContentsEntry[] {
  return childrenOf(list, 'li').map((item) => {
    const [label] = all(
      { ...item, children: item.children.filter((c) => typeof c === 'string' || c.name !== 'ol') },
      'a',
      'span',
    )
    const own = item.attributes.dir ?? direction
    const title = label ? withDirection(labelOf(label), label.attributes.dir ?? own) : ''
    const lists = childrenOf(item, 'ol', 'ul')
    const children = lists.flatMap((inner) => navigationEntries(inner, from, link, own))
    return entry(title, link(from, label?.attributes.href), children)
  })
}

/** Returns the entries with everything below them, in order. */
export const flatEntries = <E extends { children?: E[] }>(entries: E[]): E[] =>
  entries.flatMap((one) => [one, ...flatEntries(one.children ?? [])])

/** The lists with which a book describes its parts. */
export type Contents = Pick<Manifest, 'toc' | 'pageList' | 'landmarks' | 'otherLists'>

function navigationContents(root: Tag, from: string, link: Link): Contents {
  const around = [first(root, 'body'), first(root, 'html')]
  const lists = [...all(root, 'nav')].map((nav) => {
    const list = first(nav, 'ol', 'ul')
    const direction = [list, nav, ...around].find((tag) => tag?.attributes.dir)?.attributes.dir
    const heading = childrenOf(nav, 'h1', 'h2', 'h3', 'h4', 'h5', 'h6')[0]
    return {
      types: words(nav.attributes.type),
      title: withDirection(labelOf(heading ?? { ...nav, children: [] }), direction),
      entries: list ? navigationEntries(list, from, link, direction) : [],
    }
  })
  const typed = (type: string) => lists.find(({ types }) => types.includes(type))
  const pages = typed('page-list')
  const landmarks = typed('landmarks')
  const toc = typed('toc') ?? lists.find((list) => list !== pages && list !== landmarks)
  const others = lists.filter((list) => ![toc, pages, landmarks].includes(list) && list.entries.length)
  return {
    toc: toc?.entries ?? [],
    ...(pages?.entries.length && { pageList: pages.entries }),
    ...(landmarks?.entries.length && { landmarks: landmarks.entries }),
    ...(others.length && {
      otherLists: others.map(({ title, entries }) => ({ ...(title && { title }), entries })),
    }),
  }
}

function ncxContents(root: Tag, from: string, link: Link): Contents {
  const entriesOf = (parent: Tag | undefined, name: string): ContentsEntry[] =>
    (parent ? childrenOf(parent, name) : []).map((point) =>
      entry(
        textOf(childrenOf(point, 'navLabel')[0]),
        link(from, childrenOf(point, 'content')[0]?.attributes.src),
        entriesOf(point, name),
      ),
    )
  const pageList = entriesOf(first(root, 'pageList'), 'pageTarget')
  return { toc: entriesOf(first(root, 'navMap'), 'navPoint'), ...(pageList.length && { pageList }) }
}

/** Reads the table of contents from the first of the two documents that has one, and the book's other lists. */
export function readContents(
  files: BookFiles,
  { navigation, ncx, replaced }: Pick<PackageDocument, 'navigation' | 'ncx' | 'replaced'>,
): Contents {
  const link: Link = (from, given) => {
    const target = given ? files.resolve(from, given) : null
    if (!target) return undefined
    const href = replaced.get(target.href) ?? target.href
    return target.fragment ? `${href}#${target.fragment}` : href
  }
  const read = (href: string | undefined, contentsOf: typeof ncxContents): Contents => {
    try {
      return href ? contentsOf(parseXml(files.text(href)), href, link) : { toc: [] }
    } catch {
      // The other document may be valid, and a book without a table of contents can still be read
      return { toc: [] }
    }
  }
  const newer = read(navigation, navigationContents)
  return newer.toc.length ? newer : { ...newer, ...read(ncx, ncxContents) }
}
