import { isFileName } from '#app/lib/files/file-name.ts'
import { files } from '#app/platform/storage/files.ts'
import { dataDirectory } from '#app/platform/storage/folders.ts'

const fontsDirectory = `${dataDirectory}fonts/`
/**
 * Returns the address of a font file. Settings can come from elsewhere: for a name that would leave the folder, the
 * address has no file.
 */
export const getCustomFontUrl = (filename: string): string =>
  fontsDirectory + (isFileName(filename) ? filename : 'none')

export async function ensureFontsDirectory(): Promise<void> {
  await files.makeDirectoryAsync(fontsDirectory).catch(() => {})
}
