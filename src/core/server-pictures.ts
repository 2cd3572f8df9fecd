import { imageAddress } from '#app/platform/display/images.ts'
import { noteNoDisplaySize, plainCoverUrl } from './cover-addresses.ts'
import { signDigestAgain } from './http-authentication.ts'

/** What an image element can load. Fails when there is no picture. */
export const serverPictureAddress = (uri: string, headers: Record<string, string> = {}): Promise<string> =>
  imageAddress(uri, headers).catch(async (error: unknown) => {
    const plain = plainCoverUrl(uri)
    if (plain) {
      const found = await imageAddress(plain, headers)
      noteNoDisplaySize(uri)
      return found
    }
    const wasRefused = (error as { code?: unknown } | null)?.code === 'EACCES'
    const Authorization = wasRefused && (await signDigestAgain(uri, headers['Authorization']))
    if (!Authorization) throw error
    return imageAddress(uri, { ...headers, Authorization })
  })
