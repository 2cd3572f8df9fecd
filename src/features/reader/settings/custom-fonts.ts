import { dataDirectory } from '#app/platform/storage/folders.ts'
import { files } from '#app/platform/storage/files.ts'

export const getCustomFontUrl = (filename: string): string => `${dataDirectory}fonts/${filename}`

export async function ensureFontsDirectory(): Promise<void> {
  await files.makeDirectoryAsync(getCustomFontUrl('')).catch(() => {})
}
