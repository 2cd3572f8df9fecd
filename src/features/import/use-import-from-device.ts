import { useCallback } from 'react'
import { logger } from '#app/core/logging/logger.ts'
import { isDiskFull, errorText } from '#app/lib/error-text.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { pickDocument } from '#app/platform/storage/document-picker.ts'
import { audiobookImported } from '#app/store/actions.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { EPUB_MIME_TYPES } from './file-kinds.ts'
import { DISK_FULL_MESSAGE } from './refusals.ts'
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

async function pickAndImport(dispatch: AppDispatch, allowed?: readonly ImportExtension[]): Promise<boolean> {
  try {
    const picked = await pickDocument(importPickerTypes(allowed))
    if (!picked) return false
    const { uri, ...file } = picked
    if (allowed && !importFileAllowed(file.name || uri, allowed)) {
      void showAlert(
        'Unsupported file',
        `Choose a DRM-free ${allowed.join(', ').toUpperCase()} file. Extract ZIP archives before using the Library's multi-file audiobook import.`,
      )
      return false
    }
    await routeFileImport(dispatch, { url: uri, source: 'explicit', ...file })
    return true
  } catch (error) {
    logger.error('Failed to import book from device', error)
    void showAlert(
      'Import failed',
      isDiskFull(errorText(error))
        ? DISK_FULL_MESSAGE
        : "Couldn't import that file. Please choose an EPUB or audio file (m4b, m4a, mp3).",
    )
    return false
  }
}

export function useImportFromDevice(allowed?: readonly ImportExtension[]) {
  const dispatch = useAppDispatch()
  return {
    /** True when a file was handed to the import. */
    importFile: useCallback(() => pickAndImport(dispatch, allowed), [dispatch, allowed]),
    /** Not on Android, which has no folder import. */
    importFolder: () => {
      dispatch(audiobookImported({ mode: 'folder' }))
    },
  }
}
