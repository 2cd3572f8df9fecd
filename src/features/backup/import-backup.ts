import { directoryOf } from '#app/core/files/zip-reader.ts'
import { logger } from '#app/core/logging/logger.ts'
import { hasSignature } from '#app/features/import/file-kinds.ts'
import { isDiskFull } from '#app/lib/errors/error-text.ts'
import { archives } from '#app/platform/storage/archives.ts'
import { files } from '#app/platform/storage/files.ts'
import {
  backupFileName,
  BACKUP_MANIFEST_ENTRY,
  BACKUP_TABLES_ENTRY,
  BackupImportError,
  parseBackupTimestamp,
  parseImportedManifest,
  sidecarNameFor,
} from './archive-format.ts'
import { ensureBackupsFolder, inBackupsFolder, readJson, withStagingFolder } from './backup-folder.ts'

/** Returns a free name: another archive with the same creation time must not replace a backup that is here. */
async function nameFor(source: string, createdAt: string): Promise<string> {
  const sumOf = async (uri: string) => (await files.information(uri, { md5: true })).md5
  for (let time = Date.parse(createdAt); ; time++) {
    const name = backupFileName(time)
    const uri = inBackupsFolder(name)
    if (source === uri || !(await files.exists(uri)) || (await sumOf(uri)) === (await sumOf(source)))
      return name
  }
}

/** Backups have few entries. */
const LONGEST_DIRECTORY = 1 << 20
/** Returns the names in a ZIP, or null when it has no list of them, as that is at its end. */
async function readNames(url: string): Promise<string[] | null> {
  const { handle, size } = await files.openToRead(url)
  try {
    const first = Math.max(0, size - LONGEST_DIRECTORY)
    return [...directoryOf(await files.read(handle, first, size - first), first)].map(({ name }) => name)
  } catch (error) {
    // The list is longer
    return error instanceof RangeError ? [] : null
  } finally {
    await files.close(handle)
  }
}
/** It may hold anything, not only a backup. */
export class IncompleteZipError extends BackupImportError {
  constructor() {
    super('This ZIP is incomplete. Download or copy it again.')
  }
}

/** Adds an archive to the device's backups, named after its creation time. */
export const importBackupFile = (source: string) =>
  withStagingFolder('restore', async (staging) => {
    await archives.extractUnchanged(source, staging).catch(async (error: unknown) => {
      const names = await readNames(source)
      const { header } = await files.nativeDescribeFile(source)
      if (!names && hasSignature(header, 'PK')) throw new IncompleteZipError()
      if (isDiskFull(error)) throw new BackupImportError("There isn't enough free space to open that file.")
      throw new BackupImportError(
        names?.includes(BACKUP_MANIFEST_ENTRY)
          ? 'That backup is damaged. Copy the file again, or use another backup.'
          : "That file couldn't be opened as a Lectern backup. Pick the .zip file a backup Export produced.",
      )
    })
    if (!(await files.exists(staging + BACKUP_MANIFEST_ENTRY)))
      throw new BackupImportError("That zip isn't a Lectern backup. It has no backup manifest inside.")
    const asRead = await readJson(staging + BACKUP_MANIFEST_ENTRY).catch(() => {
      throw new BackupImportError("That backup's manifest is corrupted, so it can't be imported.")
    })
    const manifest = parseImportedManifest(asRead)
    if (!(await files.exists(staging + BACKUP_TABLES_ENTRY)))
      throw new BackupImportError(
        'That backup is incomplete (no table data inside). The file may have been truncated in transfer.',
      )

    await ensureBackupsFolder()
    const name = await nameFor(source, manifest.createdAt)
    const uri = inBackupsFolder(name)
    const alreadyPresent = await files.exists(uri)
    // The copy replaces an earlier one only once it is complete
    if (source !== uri) await files.copyAsync({ from: source, to: uri })
    await files.writeText(inBackupsFolder(sidecarNameFor(name)), JSON.stringify(asRead))
    logger.info(`[backup] imported ${name} (v${manifest.version}, alreadyPresent=${alreadyPresent})`)
    const { size: sizeBytes } = await files.information(uri)
    return {
      entry: { name, uri, createdAtMs: parseBackupTimestamp(name)!, sizeBytes, manifest },
      alreadyPresent,
    }
  })

/**
 * Imports a backup that was opened with the app. Returns the route of its page, or null for a ZIP with something else.
 * Throws for a damaged one.
 */
export async function adoptOpenedBackup(url: string): Promise<string | null> {
  // Without unpacking it: people open ZIPs with audiobooks of gigabytes
  const names = await readNames(url)
  if (names && !names.includes(BACKUP_MANIFEST_ENTRY)) return null
  const { name } = (await importBackupFile(url)).entry
  logger.info(`[import-file] opened file is a backup, adopted as ${name}`)
  return `/home/settings/backup-detail?location=device&name=${encodeURIComponent(name)}`
}
