import { deviceFetch } from '#app/platform/network.ts'
import { pickDocument } from '#app/platform/storage/document-picker.ts'
import { files } from '#app/platform/storage/files.ts'
import { cacheDirectory } from '#app/platform/storage/folders.ts'
import { photoPicker } from '#app/platform/storage/photo-picker.ts'

export type CoverFormat = 'ebook' | 'audiobook'
type CoverOrigin = 'picked' | 'photos' | 'url' | 'hardcover' | 'audnexus'
/** A picture in the cache, good for the current edit only. */
export type PickedCover = { uri: string; name: string; mimeType: string; origin: CoverOrigin }
export type PendingCovers = Partial<Record<CoverFormat, PickedCover>>

const IMAGE_TYPES = ['image/jpeg', 'image/png', 'image/webp']
const DOWNLOAD_TIMEOUT_MS = 60_000

function guessMimeType(name: string): string {
  if (/\.png$/i.test(name)) return 'image/png'
  return /\.webp$/i.test(name) ? 'image/webp' : 'image/jpeg'
}
const extensionOf = (address: string): string =>
  /\.(jpe?g|png|webp)(?=[?#]|$)/i.exec(address)?.[0].toLowerCase() ?? '.jpg'

function sniffImageType(bytes: Uint8Array): string | null {
  const start = String.fromCharCode(...bytes.subarray(0, 12))
  if (start.startsWith('\xff\xd8\xff')) return 'image/jpeg'
  if (start.startsWith('\x89PNG')) return 'image/png'
  return start.startsWith('RIFF') && start.slice(8) === 'WEBP' ? 'image/webp' : null
}

function parseCoverUrl(text: string): string | null {
  const address = text.trim()
  return /^https?:\/\/\S+$/i.test(address) && URL.canParse(address) ? new URL(address).href : null
}

async function newCacheFile(origin: CoverOrigin, source: string): Promise<{ uri: string; name: string }> {
  const folder = `${cacheDirectory}metadata-edit-covers/`
  await files.makeDirectoryAsync(folder, { intermediates: true })
  const name = `${origin}-${Date.now()}${extensionOf(source)}`
  return { uri: folder + name, name }
}

async function keepPicked(
  picked: { uri: string; name: string | null; mimeType: string | null } | null,
  origin: CoverOrigin,
): Promise<PickedCover | null> {
  if (!picked) return null
  const name = picked.name || 'cover.jpg'
  const { uri } = await newCacheFile(origin, name)
  await files.copyAsync({ from: picked.uri, to: uri })
  return { uri, name, mimeType: picked.mimeType ?? guessMimeType(name), origin }
}

/** Null when the user cancels. */
export const pickCoverImage = async (): Promise<PickedCover | null> =>
  keepPicked(await pickDocument(IMAGE_TYPES), 'picked')
export const canPickFromPhotos = (): boolean => photoPicker !== null
export const pickCoverFromPhotos = async (): Promise<PickedCover | null> =>
  keepPicked(photoPicker && (await photoPicker.pickImage()), 'photos')

/** Throws unless the address gives a picture: the sign-in page of a proxy must not replace a book's cover. */
export async function downloadCover(
  address: string,
  origin: CoverOrigin = 'hardcover',
): Promise<PickedCover> {
  const response = await deviceFetch(address, { signal: AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS) })
  if (!response.ok) throw new Error(`That address answered ${response.status}.`)
  const bytes = new Uint8Array(await response.arrayBuffer())
  if (!bytes.length) throw new Error('Nothing came back from that address.')
  const mimeType = sniffImageType(bytes)
  if (!mimeType) throw new Error('That address is not a JPEG, PNG or WebP picture.')
  const { uri, name } = await newCacheFile(origin, address)
  await files.writeBytes(uri, bytes)
  return { uri, name, mimeType, origin }
}

export async function coverFromUrl(text: string): Promise<PickedCover> {
  const address = parseCoverUrl(text)
  if (!address) throw new Error('That is not a web address (https://…).')
  return downloadCover(address, 'url')
}

export const coverBytes = (cover: PickedCover): Promise<Uint8Array> => files.readBytes(cover.uri)
export const coverFormPart = ({ uri, name, mimeType }: PickedCover) => ({ uri, name, type: mimeType })

/** A readaloud has both covers. */
export const coverFormatsOf = ({
  ebook,
  audiobook,
  readaloud,
}: Record<CoverFormat | 'readaloud', unknown>): CoverFormat[] => [
  ...(ebook || readaloud ? (['ebook'] as const) : []),
  ...(audiobook || readaloud ? (['audiobook'] as const) : []),
]
export const orEbookCover = (formats: CoverFormat[]): CoverFormat[] => (formats.length ? formats : ['ebook'])
export const hasCovers = (covers: PendingCovers): boolean => Boolean(covers.ebook ?? covers.audiobook)

/** The picked covers of the given formats, in the formats' order. */
export const coversFor = (covers: PendingCovers, formats: readonly CoverFormat[]) =>
  formats.flatMap((format) => (covers[format] ? [{ format, cover: covers[format] }] : []))

/** For a source that keeps one cover per book. */
export function singleCoverFor(covers: PendingCovers, formats: readonly CoverFormat[]): PickedCover | null {
  if (formats.includes('audiobook')) return covers.audiobook ?? null
  return formats.includes('ebook') ? (covers.ebook ?? null) : null
}
