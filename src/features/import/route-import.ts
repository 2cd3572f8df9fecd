import { logger } from '#app/core/logging/logger.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import { files } from '#app/platform/storage/files.ts'
import { audiobookImported, bookImported, type ImportedFile } from '#app/store/actions.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { audioDisplayNameFor, type FileDescription, importKindFor, sniffHeader } from './file-kinds.ts'

export type ImportRequest = ImportedFile & {
  mimeType?: string | null
}

/** Describes the file. Values from the caller take precedence; the device adds missing ones and reads the header. */
export async function describe({ url, name, mimeType, size }: ImportRequest): Promise<FileDescription> {
  const found = await files.nativeDescribeFile(url).catch((error: unknown) => {
    logger.warn('[import] could not describe the file', errorText(error))
    return null
  })
  return {
    uri: url,
    name: name ?? found?.name ?? null,
    mimeType: mimeType ?? found?.mimeType ?? null,
    size: size ?? found?.size ?? null,
    header: found?.header ?? null,
  }
}

/** Files of an unknown type go to the ebook import, which shows the right alert. */
export function importActionFor(file: FileDescription, { url, source, forBook }: ImportRequest) {
  const kind = importKindFor(file)
  const { name, size } = file
  return kind === 'audio'
    ? audiobookImported({ mode: 'file', url, source, name: audioDisplayNameFor(file), size, forBook })
    : bookImported({ url, source, name, size, kind, forBook })
}

/** Starts the import. Its listener handles any failure. */
export async function routeFileImport(dispatch: AppDispatch, request: ImportRequest): Promise<void> {
  const file = await describe(request)
  logger.info('[import] routed', {
    kind: importKindFor(file),
    scheme: request.url.split(':')[0],
    sniffed: sniffHeader(file.header) !== null,
  })
  dispatch(importActionFor(file, request))
}
