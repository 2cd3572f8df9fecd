import { sha1 } from '@noble/hashes/legacy.js'
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js'
import { clamp } from 'es-toolkit/math'
import { isEqual } from 'es-toolkit/predicate'
import { type ChapterEntry, chapterOfPicture, fileSafeId } from '#app/features/serials/epub-folder.ts'
import { withoutSignatures } from '#app/features/serials/pictures.ts'
import { convertContentToHtml, escapeXml } from '#app/features/serials/xhtml.ts'
import type { PatreonPost } from './client.ts'

/** Part of every change stamp, so increasing it rewrites all chapters. */
export const CHAPTER_FORMAT_VERSION = 3

export function chapterEntry({ id: postId, title }: Pick<PatreonPost, 'id' | 'title'>): ChapterEntry {
  const id = `post-${fileSafeId(postId)}`
  // An empty title is invalid in a table of contents
  return { id, href: `${id}.xhtml`, title: title.trim() ? title : 'Untitled' }
}

function postHeading({ title, publishedAt }: PatreonPost): string {
  const date = new Date(publishedAt)
  const label = date.toLocaleDateString(undefined, { year: 'numeric', month: 'long', day: 'numeric' })
  const titleLine = title.trim() && `<h1 class="post-title" dir="auto">${escapeXml(title.trim())}</h1>`
  const dateLine = Number.isNaN(date.getTime())
    ? ''
    : `<p class="post-date"><time datetime="${escapeXml(publishedAt)}">${escapeXml(label)}</time></p>`
  return `<header class="post-header">${titleLine}${dateLine}</header>`
}

const hasText = ({ currentUserCanView, content }: PatreonPost): boolean => currentUserCanView && !!content

/** Posts don't say that they are in Arabic or Hebrew: `dir="auto"` goes by their letters. */
export function postChapterBody(post: PatreonPost): string {
  const text = post.currentUserCanView
    ? (convertContentToHtml(post.content) ?? '<p><em>This post has no text.</em></p>')
    : '<p><em>This post is for a higher tier than your membership.</em></p>'
  return `${postHeading(post)}<div dir="auto">${text}</div><p class="patreon-link"><a href="${escapeXml(post.url)}">View on Patreon</a></p>`
}

/** Returns a text that changes whenever the post's chapter would. */
export function postStamp({ title, publishedAt, currentUserCanView, url, content }: PatreonPost): string {
  const text = withoutSignatures(content ?? '')
  const source = [CHAPTER_FORMAT_VERSION, title, publishedAt, currentUserCanView ? 1 : 0, url, text]
  return bytesToHex(sha1(utf8ToBytes(source.join('\0'))))
}

/** Returns the posts to announce; none for a first build. */
export function newViewablePosts(posts: readonly PatreonPost[], storedIds: readonly string[] | undefined) {
  const known = new Set(storedIds)
  return storedIds ? posts.filter(({ id, currentUserCanView }) => currentUserCanView && !known.has(id)) : []
}

type Stored = { postIds: readonly string[]; lockedIds: readonly string[] | null }

/** Besides a new post, a higher membership brings texts. */
export const needsFullSync = (
  latest: readonly Pick<PatreonPost, 'id' | 'currentUserCanView'>[],
  { postIds, lockedIds, chapterFormat }: Stored & { chapterFormat: number | null },
): boolean =>
  chapterFormat !== CHAPTER_FORMAT_VERSION ||
  !lockedIds ||
  latest.slice(0, 1).some(({ id }) => !postIds.includes(id)) ||
  latest.some(({ id, currentUserCanView }) => currentUserCanView && lockedIds.includes(id))

export function planRebuild({
  posts,
  stamps,
  stored,
  existing,
}: {
  posts: readonly PatreonPost[]
  stamps: Record<string, string>
  stored: (Stored & { stamps: Record<string, unknown> | null }) | null
  /** The names of the files in the content folder. */
  existing: ReadonlySet<string>
}) {
  const ids = new Set(posts.map((post) => chapterEntry(post).id))
  const isStored = (post: PatreonPost) =>
    Object.hasOwn(stored?.stamps ?? {}, post.id) && existing.has(chapterEntry(post).href)
  // A lower membership, or an author who takes a text away, doesn't take it out of the book
  const keep = posts.filter(
    (post) => isStored(post) && !hasText(post) && !stored?.lockedIds?.includes(post.id),
  )
  const write = posts.filter(
    (post) => !keep.includes(post) && (stamps[post.id] !== stored?.stamps?.[post.id] || !isStored(post)),
  )
  const isLeftOver = (name: string) => {
    const id = /^(post-.+)\.xhtml$/.exec(name)?.[1] ?? chapterOfPicture(name)
    return id !== undefined && !ids.has(id)
  }
  const remove = [...existing].filter(isLeftOver).toSorted()
  const postIds = posts.map(({ id }) => id)
  const packageExists = existing.has('content.opf') && existing.has('nav.xhtml')
  return {
    write,
    keep,
    remove,
    changed: write.length + remove.length > 0 || !isEqual(stored?.postIds, postIds) || !packageExists,
  }
}

/** Loading the posts fills the progress bar up to 90 %. */
export const fetchProgress = (fetched: number, total: number | null): number =>
  total && total > 0 ? clamp(Math.round((fetched / total) * 90), 0, 90) : 0
