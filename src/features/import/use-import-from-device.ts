import { useCallback } from 'react'
import { logger } from '#app/core/logging/logger.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { pickFile } from '#app/platform/storage/document-picker.ts'
import { imports } from '#app/platform/storage/imports.ts'
import { audiobookImported } from '#app/store/actions.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { EPUB_MIME_TYPES } from './file-kinds.ts'
import { sendSingleFile } from './inbox.ts'
import { diskFailureMessage } from './refusals.ts'
import { routeFileImport } from './route-import.ts'

const pickerTypes = {
  epub: [...EPUB_MIME_TYPES, '.epub'],
  m4b: ['audio/mp4', '.m4b'],
  m4a: ['audio/mp4', '.m4a'],
  mp3: ['audio/mpeg', '.mp3'],
}
export type ImportExtension = keyof typeof pickerTypes

const importPickerTypes = (allowed?: readonly ImportExtension[]): string[] =>
  allowed
    ? [...new Set(allowed.flatMap((extension) => pickerTypes[extension]))]
    : [...pickerTypes.epub, 'audio/*', '.m4b', '.m4a', '.mp3', 'application/octet-stream']

const importFileAllowed = (name: string, allowed: readonly string[]): boolean =>
  allowed.includes(name.split('.').at(-1)!.toLowerCase())

async function pickAndImport(
  dispatch: AppDispatch,
  allowed?: readonly ImportExtension[],
  forBook?: string,
): Promise<boolean> {
  try {
    void imports.prepare()
    const file = await pickFile(importPickerTypes(allowed))
    if (!file) return false
    const { name, type, size } = file
    if (allowed && !importFileAllowed(name, allowed)) {
      void showAlert(
        'Unsupported file',
        `Choose a DRM-free ${allowed.join(', ').toUpperCase()} file. Extract ZIP archives before using the Library's multi-file audiobook import.`,
      )
      return false
    }
    const url = await sendSingleFile({ file, path: name })
    if (url) await routeFileImport(dispatch, { url, source: 'explicit', name, mimeType: type, size, forBook })
    return url !== null
  } catch (error) {
    logger.error('Failed to import book from device', error)
    void showAlert(
      'Import failed',
      diskFailureMessage(error) ??
        "Couldn't import that file. Please choose an EPUB or audio file (m4b, m4a, mp3).",
    )
    return false
  }
}

export function useImportFromDevice(allowed?: readonly ImportExtension[]) {
  const dispatch = useAppDispatch()
  return {
    /** Resolves to true when an import was started. */
    importFile: useCallback(() => pickAndImport(dispatch, allowed), [dispatch, allowed]),
    /** Lets the user choose the file that a book of the library lacks. */
    chooseFileOf: useCallback((bookUuid: string) => pickAndImport(dispatch, undefined, bookUuid), [dispatch]),
    /** The same for an audiobook of several files. */
    chooseFolderOf: useCallback(
      (forBook: string) => void dispatch(audiobookImported({ mode: 'folder', forBook })),
      [dispatch],
    ),
    /** Not available on Android, which has no folder import. */
    importFolder: () => {
      dispatch(audiobookImported({ mode: 'folder' }))
    },
  }
}
