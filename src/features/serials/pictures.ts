import { sha1 } from '@noble/hashes/legacy.js'
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js'
import { uniq } from 'es-toolkit/array'
import pLimit from 'p-limit'
import { logger } from '#app/core/logging/logger.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import { downloadAsync } from '#app/platform/downloads.ts'
import { files } from '#app/platform/storage/files.ts'
import { chapterOfPicture, contentFile, PICTURE_EXTENSIONS, pictureType } from './epub-folder.ts'
import { escapeXml } from './xhtml.ts'

const fourAtATime = pLimit(4)
const unescapeXml = (text: string) =>
  text.replaceAll('&quot;', '"').replaceAll('&gt;', '>').replaceAll('&lt;', '<').replaceAll('&amp;', '&')
const addressIn = (tag: string) => unescapeXml(/ src="([^"]*)"/.exec(tag)?.[1] ?? '')

/**
 * Removes the signatures that Patreon adds to the addresses of its pictures, which are others each time. For comparing
 * addresses, or texts that contain them.
 */
export const withoutSignatures = (text: string): string =>
  text.replace(/(?:[?&]|&amp;)token-(?:time|hash)=[^&"'\s<>]*/g, '')

/** Downloads a picture. Returns the name of its file. */
async function fetchPicture(
  bookUuid: string,
  chapterId: string,
  address: string,
  { page, existing }: { page: string; existing: ReadonlySet<string> },
) {
  const stem = `pic-${chapterId}-${bytesToHex(sha1(utf8ToBytes(withoutSignatures(address)))).slice(0, 12)}`
  const known = [...existing].find((name) => name.startsWith(`${stem}.`) && pictureType(name))
  if (known) return known
  const fetched = contentFile(bookUuid, `${stem}.part`)
  try {
    const { status, headers } = await downloadAsync(address, fetched, { namedBy: page })
    const extension = PICTURE_EXTENSIONS[headers['content-type']?.split(';')[0]!.trim().toLowerCase() ?? '']
    if (status !== 200 || !extension) throw new Error(`no picture: ${status} ${headers['content-type']}`)
    await files.moveAsync({ from: fetched, to: contentFile(bookUuid, `${stem}.${extension}`) })
    return `${stem}.${extension}`
  } finally {
    await files.deleteAsync(fetched, { idempotent: true })
  }
}

/**
 * Adds a chapter's pictures to its book, which can't show external ones, and completes relative links. `body` is XHTML
 * that this app has generated, `page` the address of its web page, `existing` the book's files.
 */
export async function completeChapter(
  bookUuid: string,
  { id, body, page, existing }: { id: string; body: string; page: string; existing: ReadonlySet<string> },
): Promise<{ body: string; pictures: string[]; isComplete: boolean }> {
  const whole = body.replace(/<(?:a|img)\b[^>]*>/g, (tag) =>
    tag.replace(/ (href|src)="([^"]*)"/, (_, name: string, address: string) => {
      const { href = '' } = URL.parse(unescapeXml(address), page) ?? {}
      return ` ${name}="${escapeXml(href)}"`
    }),
  )
  const addresses = uniq((whole.match(/<img\b[^>]*>/g) ?? []).map(addressIn)).filter((address) =>
    /^https?:/.test(address),
  )
  const names = new Map<string, string>()
  await Promise.all(
    addresses.map((address) =>
      fourAtATime(async () => {
        try {
          names.set(address, await fetchPicture(bookUuid, id, address, { page, existing }))
        } catch (error) {
          logger.info(`[serials] a picture of ${id} is missing: ${errorText(error)}`)
        }
      }),
    ),
  )
  const pictures = [...names.values()]
  for (const name of existing)
    if (chapterOfPicture(name) === id && !pictures.includes(name))
      await files.deleteAsync(contentFile(bookUuid, name), { idempotent: true })
  return {
    body: whole.replace(/<img\b[^>]*>/g, (tag) => {
      const name = names.get(addressIn(tag))
      if (addressIn(tag).startsWith('data:image/')) return tag
      if (name) return tag.replace(/ src="[^"]*"/, ` src="${name}"`)
      // Replaced by its description, because a book may not refer to files outside it
      return `[${/ alt="([^"]+)"/.exec(tag)?.[1] ?? 'Picture'}]`
    }),
    pictures,
    isComplete: pictures.length === addresses.length,
  }
}
