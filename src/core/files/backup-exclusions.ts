import { logger } from '#app/core/logging/logger.ts'
import { files } from '#app/platform/storage/files.ts'
import { getBooksDirectoryUrl, getMetadataDirectoryUrl } from './storage-layout.ts'

/** Whether a backup of the whole device leaves out a folder. Nothing depends on it, so a failure is only noted. */
async function setExcluded(folder: string, excluded: boolean, failure: string): Promise<void> {
  try {
    await files.makeDirectoryAsync(folder, { intermediates: true })
    await files.setExcludedFromBackup(folder, excluded)
  } catch (error) {
    logger.warn(failure)
    logger.warn(String(error))
  }
}

export const applyDownloadsBackupExclusion = (include: boolean): Promise<void> =>
  setExcluded(getBooksDirectoryUrl(), !include, 'Failed to apply downloads backup exclusion')
export const applyMetadataBackupExclusion = (include: boolean): Promise<void> =>
  setExcluded(getMetadataDirectoryUrl(), !include, 'Failed to apply metadata backup exclusion')
