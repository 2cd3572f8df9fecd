import pLimit from 'p-limit'
import { logger } from '#app/core/logging/logger.ts'
import { files } from '#app/platform/storage/files.ts'
import { cacheDirectory, dataDirectory } from '#app/platform/storage/folders.ts'
import {
  type BackupManifest,
  newestFirst,
  parseBackupTimestamp,
  readManifest,
  sidecarNameFor,
} from './archive-format.ts'

export type BackupEntry = {
  name: string
  uri: string
  createdAtMs: number
  sizeBytes: number
  /** Null when the manifest file beside the archive is missing or unreadable. */
  manifest: BackupManifest | null
  automatic: boolean
}

export const inBackupsFolder = (name = ''): string => `${dataDirectory}backups/${name}`
export const pendingRowsFile = (): string => inBackupsFolder('pending-restore.json')
export const unfinishedRestoreFile = (): string => inBackupsFolder('unfinished-restore.json')
export const ensureBackupsFolder = () => files.makeDirectoryAsync(inBackupsFolder(), { intermediates: true })
export const readJson = async (uri: string): Promise<unknown> => JSON.parse(await files.readText(uri))

/** Returns undefined for a missing file, and for an unreadable one, which is logged. */
export async function readOptionalJson(uri: string, warning: string): Promise<unknown> {
  try {
    return (await files.exists(uri)) ? await readJson(uri) : undefined
  } catch {
    logger.warn(warning)
    return undefined
  }
}

/** Runs backups and restores one at a time, so that an automatic backup never reads a half-restored library. */
export const oneOperationAtATime = pLimit(1)

/** Runs an operation after those before it, with an empty folder that is always deleted afterwards. */
export const withStagingFolder = <Result>(
  phase: 'create' | 'restore',
  work: (folder: string) => Promise<Result>,
): Promise<Result> =>
  oneOperationAtATime(async () => {
    const folder = `${cacheDirectory}backup-${phase}-${Date.now()}/`
    const remove = () => files.deleteAsync(folder, { idempotent: true })
    try {
      // An interrupted backup or restore leaves its folder behind
      for (const name of await files.list(cacheDirectory))
        if (/^backup-(create|restore)-\d+$/.test(name)) await files.deleteAsync(cacheDirectory + name)
      await files.makeDirectoryAsync(folder, { intermediates: true })
      return await work(folder)
    } finally {
      await remove().catch((error: unknown) =>
        logger.warn("[backup] couldn't remove the staging folder", error),
      )
    }
  })

async function readAutomaticBackupNames(): Promise<string[]> {
  const names = await readOptionalJson(
    inBackupsFolder('automatic.json'),
    '[backup] unreadable automatic.json, ignoring',
  )
  return Array.isArray(names) ? names.filter((name) => typeof name === 'string') : []
}

export async function recordAutomaticBackup(name: string): Promise<void> {
  const present = await files.list(inBackupsFolder())
  const earlier = (await readAutomaticBackupNames()).filter((each) => present.includes(each))
  await files.writeText(inBackupsFolder('automatic.json'), JSON.stringify([...new Set([...earlier, name])]))
}

/** Returns the newest first. Doesn't open the archives: each has a manifest file beside it. */
export async function listBackups(): Promise<BackupEntry[]> {
  await ensureBackupsFolder()
  const [names, automaticNames] = await Promise.all([
    files.list(inBackupsFolder()),
    readAutomaticBackupNames(),
  ])
  const entries = names.map(async (name): Promise<BackupEntry[]> => {
    const createdAtMs = parseBackupTimestamp(name)
    if (createdAtMs === null) return []
    const uri = inBackupsFolder(name)
    const sidecar = sidecarNameFor(name)
    const [{ size }, manifest] = await Promise.all([
      files.information(uri),
      readOptionalJson(inBackupsFolder(sidecar), `[backup] unreadable sidecar ${sidecar}`),
    ])
    return [
      {
        name,
        uri,
        createdAtMs,
        sizeBytes: size,
        manifest: readManifest(manifest),
        automatic: automaticNames.includes(name),
      },
    ]
  })
  return newestFirst((await Promise.all(entries)).flat())
}

export async function deleteBackup(name: string): Promise<void> {
  if (parseBackupTimestamp(name) === null) return
  for (const file of [name, sidecarNameFor(name)])
    await files.deleteAsync(inBackupsFolder(file), { idempotent: true })
}
