import type { BookFiles } from './files.ts'
import type { ContentsEntry } from './manifest.ts'
import type { PackageDocument } from './package-document.ts'
import { all, childrenOf, first, oneLine, parseXml, type Tag, textOf } from './xml.ts'

/** Also what a picture stands for: some contents are drawn. */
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

const entry = (title: string, href: string | undefined, children: ContentsEntry[]): ContentsEntry => ({
  title,
  ...(href && { href }),
  ...(children.length && { children }),
})

function navigationEntries(list: Tag, from: string, link: Link): ContentsEntry[] {
  return childrenOf(list, 'li').map((item) => {
    const [label] = all(
      { ...item, children: item.children.filter((c) => typeof c === 'string' || c.name !== 'ol') },
      'a',
      'span',
    )
    const lists = childrenOf(item, 'ol', 'ul')
    const children = lists.flatMap((inner) => navigationEntries(inner, from, link))
    return entry(label ? labelOf(label) : '', link(from, label?.attributes.href), children)
  })
}
const ncxEntries = (parent: Tag, from: string, link: Link): ContentsEntry[] =>
  childrenOf(parent, 'navPoint').map((point) =>
    entry(
      textOf(childrenOf(point, 'navLabel')[0]),
      link(from, childrenOf(point, 'content')[0]?.attributes.src),
      ncxEntries(point, from, link),
    ),
  )

/** The table of contents, from whichever of the two documents has one. */
export function readContents(
  files: BookFiles,
  { navigation, ncx, replaced }: Pick<PackageDocument, 'navigation' | 'ncx' | 'replaced'>,
): ContentsEntry[] {
  const link: Link = (from, given) => {
    const target = given ? files.resolve(from, given) : null
    if (!target) return undefined
    const href = replaced.get(target.href) ?? target.href
    return target.fragment ? `${href}#${target.fragment}` : href
  }
  const read = (href: string | undefined, entriesOf: (root: Tag) => ContentsEntry[]) => {
    try {
      return href ? entriesOf(parseXml(files.text(href))) : []
    } catch {
      // the other document may be sound, and a book without contents can still be read
      return []
    }
  }
  const entries = read(navigation, (root) => {
    const lists = [...all(root, 'nav')]
    const contents = lists.find(({ attributes }) => attributes.type?.split(/\s+/).includes('toc')) ?? lists[0]
    const list = contents && first(contents, 'ol', 'ul')
    return list ? navigationEntries(list, navigation!, link) : []
  })
  if (entries.length) return entries
  return read(ncx, (root) => {
    const map = first(root, 'navMap')
    return map ? ncxEntries(map, ncx!, link) : []
  })
}
