import { getLocalBookArchiveUrl, getLocalBookExtractedUrl } from '#app/core/files/storage-layout.ts'
import { closePublication, getPositions, openPublication } from '#app/core/native/native-player.ts'
import { decodeJsonObject } from '#app/database/json-columns.ts'
import { prepareBooksFolder } from '#app/database/storage/book-files.ts'
import { files } from '#app/platform/storage/files.ts'
import { escapeXml, XML_DECLARATION } from './xhtml.ts'

/*
 * Reads and writes a serial's book: an unpacked EPUB that is generated on the device. Every write replaces the whole
 * file.
 */

/** `id` is that of the manifest item. */
export type ChapterEntry = { id: string; href: string; title: string }
export type SerialPackage = {
  identifier: string
  title: string
  author?: string | null
  contentsHeading: string
  chapters: readonly ChapterEntry[]
}

/** Makes a site's id safe for a file name and an XML id. */
export const fileSafeId = (id: string): string =>
  id.replace(/[^a-z\d-]/gi, (character) => `_${character.charCodeAt(0).toString(16)}_`)

export const PICTURE_EXTENSIONS: Record<string, string> = {
  'image/jpeg': 'jpg',
  'image/png': 'png',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'image/svg+xml': 'svg',
}
const PICTURE_NAME = /^pic-(.+)-[\da-f]{12}\.(\w+)$/
/** Returns the id of the chapter to which a picture file belongs. */
export const chapterOfPicture = (name: string): string | undefined => PICTURE_NAME.exec(name)?.[1]
export const pictureType = (name: string): string | undefined => {
  const extension = PICTURE_NAME.exec(name)?.[2]
  return Object.keys(PICTURE_EXTENSIONS).find((type) => PICTURE_EXTENSIONS[type] === extension)
}

export const serialFolder = (bookUuid: string): string => getLocalBookExtractedUrl(bookUuid, 'ebook')
/** Returns a file's address within the book, as positions name it. */
export const contentHref = (name: string): string => `OEBPS/${name}`
export const contentFile = (bookUuid: string, name: string): string =>
  serialFolder(bookUuid) + contentHref(name)

/** Throws while the disk with all books is away: otherwise the book would be begun anew elsewhere. */
export async function createContentFolder(bookUuid: string): Promise<void> {
  await prepareBooksFolder()
  await files.makeDirectoryAsync(contentFile(bookUuid, ''), { intermediates: true })
}

export async function listContentFiles(bookUuid: string): Promise<Set<string>> {
  const folder = contentFile(bookUuid, '')
  return new Set((await files.exists(folder)) ? await files.list(folder) : [])
}

/** Returns null for a file that is missing or contains no JSON object. */
export const readStateFile = (bookUuid: string, name: string) =>
  files.readText(contentFile(bookUuid, name)).then(decodeJsonObject, () => null)

const buildContainerXml = () => `${XML_DECLARATION}
<container version="1.0" xmlns="urn:oasis:names:tc:opendocument:xmlns:container">
  <rootfiles>
    <rootfile full-path="${contentHref('content.opf')}" media-type="application/oebps-package+xml"/>
  </rootfiles>
</container>`

const pictureItem = (name: string) => {
  const type = pictureType(name)
  return type ? `    <item id="${name}" href="${name}" media-type="${type}"/>` : []
}
const buildContentOpf = (
  { identifier, title, author, chapters }: SerialPackage,
  contentFiles: ReadonlySet<string>,
) =>
  [
    XML_DECLARATION,
    '<package xmlns="http://www.idpf.org/2007/opf" version="3.0" unique-identifier="uid">',
    '  <metadata xmlns:dc="http://purl.org/dc/elements/1.1/">',
    `    <dc:identifier id="uid">${escapeXml(identifier)}</dc:identifier>`,
    `    <dc:title>${escapeXml(title)}</dc:title>`,
    ...(author ? [`    <dc:creator>${escapeXml(author)}</dc:creator>`] : []),
    '    <dc:language>en</dc:language>',
    `    <meta property="dcterms:modified">${new Date().toISOString().replace(/\.\d+/, '')}</meta>`,
    '  </metadata>',
    '  <manifest>',
    '    <item id="nav" href="nav.xhtml" media-type="application/xhtml+xml" properties="nav"/>',
    ...chapters.map(
      ({ id, href }) => `    <item id="${id}" href="${href}" media-type="application/xhtml+xml"/>`,
    ),
    ...[...contentFiles].flatMap(pictureItem),
    '  </manifest>',
    '  <spine>',
    ...chapters.map(({ id }) => `    <itemref idref="${id}"/>`),
    '  </spine>',
    '</package>',
  ].join('\n')

const buildNavXhtml = ({ title, contentsHeading, chapters }: SerialPackage) => `${XML_DECLARATION}
<!DOCTYPE html>
<html xmlns="http://www.w3.org/1999/xhtml" xmlns:epub="http://www.idpf.org/2007/ops">
<head><title>${escapeXml(title)}</title></head>
<body>
  <nav epub:type="toc">
    <h1>${contentsHeading}</h1>
    <ol>
${chapters.map((chapter) => `      <li><a href="${chapter.href}">${escapeXml(chapter.title)}</a></li>`).join('\n')}
    </ol>
  </nav>
</body>
</html>`

/** Returns whether the book lists these chapters by these names. */
export const hasContents = async (bookUuid: string, serial: SerialPackage): Promise<boolean> =>
  (await files.readText(contentFile(bookUuid, 'nav.xhtml')).catch(() => null)) === buildNavXhtml(serial)

/** Writes everything except the chapters, which must exist. The package document comes last, because it lists them. */
export async function writePackage(bookUuid: string, serial: SerialPackage): Promise<void> {
  const folder = serialFolder(bookUuid)
  await files.makeDirectoryAsync(`${folder}META-INF/`, { intermediates: true })
  const fixedFiles = { mimetype: 'application/epub+zip', 'META-INF/container.xml': buildContainerXml() }
  for (const [path, text] of Object.entries(fixedFiles))
    if (!(await files.exists(folder + path))) await files.writeText(folder + path, text)
  // An upload makes an archive of the folder, which is outdated now
  await files.deleteAsync(getLocalBookArchiveUrl(bookUuid, 'ebook'), { idempotent: true })
  await files.writeText(contentFile(bookUuid, 'nav.xhtml'), buildNavXhtml(serial))
  await files.writeText(
    contentFile(bookUuid, 'content.opf'),
    buildContentOpf(serial, await listContentFiles(bookUuid)),
  )
}

/** Adds pictures that arrive after the package document was written. */
export async function addPicturesToPackage(bookUuid: string, names: readonly string[]): Promise<void> {
  const file = contentFile(bookUuid, 'content.opf')
  if (!names.length || !(await files.exists(file))) return
  const text = await files.readText(file)
  const items = names.filter((name) => !text.includes(`"${name}"`)).flatMap(pictureItem)
  await files.writeText(file, text.replace('  </manifest>', [...items, '  </manifest>'].join('\n')))
}

/** Reads the updated folder. `columns` are those of the ebook row. */
export async function reopenPublication(bookUuid: string) {
  await closePublication(bookUuid)
  const manifest = await openPublication(bookUuid, serialFolder(bookUuid))
  const positions = await getPositions(bookUuid)
  return { positions, columns: { manifest: JSON.stringify(manifest), positions: JSON.stringify(positions) } }
}
