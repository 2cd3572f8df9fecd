import { fileSafeId } from '#app/features/serials/epub-folder.ts'
import { escapeXml, htmlToXhtml } from '#app/features/serials/xhtml.ts'
import { UNLOADED_NOTICE } from '#app/lib/publication/unloaded-chapter.ts'
import type { RoyalRoadChapter } from './chapters.ts'
import { chapterPageUrl, type RoyalRoadChapterPage } from './page-script.ts'

const LOAD_AHEAD = 3

export const chapterHref = (id: string): string => `rr-${fileSafeId(id)}.xhtml`
export const chapterIdFromHref = (href: string): string | null =>
  /(?:^|\/)rr-(\d+)\.xhtml/.exec(href)?.[1] ?? null

const timeOf = ({ publishedAt }: RoyalRoadChapter) => publishedAt ?? Number.MAX_SAFE_INTEGER
/** Returns the oldest chapter first. Chapters without a time come last. */
export const storyOrder = (chapters: readonly RoyalRoadChapter[]): RoyalRoadChapter[] =>
  chapters.toSorted((a, b) => timeOf(a) - timeOf(b) || Number(a.id) - Number(b.id))

/** Returns those of this chapter and the few after it that aren't loaded yet. */
export function chaptersToLoad(
  plan: readonly RoyalRoadChapter[],
  chapterId: string,
  loaded: ReadonlySet<string>,
): RoyalRoadChapter[] {
  const index = plan.findIndex(({ id }) => id === chapterId)
  return index < 0 ? [] : plan.slice(index, index + 1 + LOAD_AHEAD).filter(({ id }) => !loaded.has(id))
}

const heading = ({ title }: RoyalRoadChapter) => `<h1>${escapeXml(title)}</h1>`
const link = (chapter: RoyalRoadChapter, text: string) =>
  `<p class="lectern-source"><a href="${escapeXml(chapterPageUrl(chapter))}">${text}</a></p>`
const authorNote = (html: string | null) =>
  html
    ? `<blockquote class="lectern-author-note"><p><strong>Author's note</strong></p>${htmlToXhtml(html)}</blockquote>`
    : []

/** Chapters load only while the story is followed. */
export const placeholderBody = (chapter: RoyalRoadChapter, isFollowed = true): string =>
  [
    heading(chapter),
    `<p>${isFollowed ? UNLOADED_NOTICE.followed : UNLOADED_NOTICE.unfollowed}</p>`,
    link(chapter, 'Read it on Royal Road'),
  ].join('\n')

/** Its text doesn't name the site, which Deep View would take for a place in the story. */
export const removedBody = (chapter: RoyalRoadChapter): string =>
  [
    heading(chapter),
    "<p>This chapter isn't on the site any more. Its author may have removed it. You can read on with the next one.</p>",
    link(chapter, 'Look for it on Royal Road'),
  ].join('\n')

/** Cleans the page's markup again, because any script of the page could have sent the message. */
export const chapterBody = (chapter: RoyalRoadChapter, page: RoyalRoadChapterPage): string =>
  [
    heading(chapter),
    authorNote(page.notesBefore),
    htmlToXhtml(page.html),
    authorNote(page.notesAfter),
    '<hr />',
    link(chapter, 'Comment on Royal Road'),
  ]
    .flat()
    .join('\n')
