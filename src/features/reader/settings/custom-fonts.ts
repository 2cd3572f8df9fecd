import { dataDirectory } from '#app/platform/storage/folders.ts'
import { isFileName } from '#app/lib/file-name.ts'
import { files } from '#app/platform/storage/files.ts'

const fontsDirectory = `${dataDirectory}fonts/`
/**
 * The address of a font file. Settings can come from elsewhere: for a name that would lead out of the folder, it is one
 * where no file is.
 */
export const getCustomFontUrl = (filename: string): string =>
  fontsDirectory + (isFileName(filename) ? filename : 'none')

export async function ensureFontsDirectory(): Promise<void> {
  await files.makeDirectoryAsync(fontsDirectory).catch(() => {})
}
