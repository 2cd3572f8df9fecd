import type { CustomFont } from '#app/core/preferences/default-preferences.ts'
import { dataDirectory } from '#app/platform/storage/folders.ts'
import { files } from '#app/platform/storage/files.ts'

export const getCustomFontUrl = (filename: string): string => `${dataDirectory}fonts/${filename}`

export async function ensureFontsDirectory(): Promise<void> {
  await files.makeDirectoryAsync(getCustomFontUrl('')).catch(() => {})
}

export const listCustomFontUrls = (): Promise<string[]> =>
  files.list(getCustomFontUrl('')).then(
    (names) => names.map(getCustomFontUrl),
    () => [],
  )

export function parseCustomFont(url: string): CustomFont {
  const filename = url.slice(url.lastIndexOf('/') + 1)
  const dot = filename.lastIndexOf('.')
  return dot < 0
    ? { filename, name: filename, type: '' }
    : { filename, name: filename.slice(0, dot), type: filename.slice(dot + 1) }
}
