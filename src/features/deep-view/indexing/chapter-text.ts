import { getResource } from '#app/core/native/storyteller.ts'
import { chapterWords } from '#app/lib/publication/chapter-text.ts'

export const readChapterText = async (bookUuid: string, link: { href: string }): Promise<string> =>
  chapterWords(await getResource(bookUuid, link))
