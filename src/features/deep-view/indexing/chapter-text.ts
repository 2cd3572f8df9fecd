import { getResource } from '#app/core/native/storyteller.ts'
import { htmlToText } from '#app/lib/html-to-text.ts'

/** Without the document's head: its title often names the book's hero, but stands on no page. */
export const bodyText = (markup: string | null): string =>
  htmlToText(markup?.replace(/^[\s\S]*?<\/head\s*>/i, ''))

export const readChapterText = async (bookUuid: string, link: { href: string }): Promise<string> =>
  bodyText(await getResource(bookUuid, link))
