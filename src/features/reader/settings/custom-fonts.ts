import { dataDirectory } from '#app/platform/storage/folders.ts'
import { isFileName } from '#app/lib/file-name.ts'
import { files } from '#app/platform/storage/files.ts'

const fontsDirectory = `${dataDirectory}fonts/`
/** Synced and restored settings name fonts too: a name that leads elsewhere stands for a file that isn't there. */
export const getCustomFontUrl = (filename: string): string =>
  fontsDirectory + (isFileName(filename) ? filename : 'none')

export async function ensureFontsDirectory(): Promise<void> {
  await files.makeDirectoryAsync(fontsDirectory).catch(() => {})
}
