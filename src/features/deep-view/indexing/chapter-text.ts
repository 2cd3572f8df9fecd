import { getResource } from '#app/core/native/native-player.ts'
import { chapterWords } from '#app/lib/publication/chapter-text.ts'
import { isUnloadedChapter, withoutPageLink } from '#app/lib/publication/unloaded-chapter.ts'

export async function readChapterText(bookUuid: string, link: { href: string }): Promise<string> {
  const markup = await getResource(bookUuid, link)
  return isUnloadedChapter(markup) ? '' : chapterWords(withoutPageLink(markup))
}
