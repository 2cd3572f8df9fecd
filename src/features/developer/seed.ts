import { logger } from '#app/core/logging/logger.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { files } from '#app/platform/storage/files.ts'
import { dataDirectory } from '#app/platform/storage/folders.ts'
import { plexEndpoints } from '#app/services/plex/endpoints.ts'
import { plexSyncRequested } from '#app/store/actions.ts'
import type { AppDispatch } from '#app/store/types.ts'
import {
  addOpdsServer,
  autoAddAudiobookshelfServer,
  autoAddCalibreWebServer,
  autoAddStorytellerServer,
  getAutoAddConfig,
} from './auto-add.ts'
import { runDevReset } from './reset.ts'
import { DEV_SEED_FILE_NAME, type DevSeedFile, parseDevSeedFile } from './seed-file.ts'

export const DEV_SEED_PRESETS = [
  'all',
  'plex',
  'jellyfin',
  'opds',
  'kavita-opds',
  'storyteller',
  'audiobookshelf',
  'on-device',
] as const
export type DevSeedPreset = (typeof DEV_SEED_PRESETS)[number]

export const DEV_SEED_LABELS: Record<DevSeedPreset, string> = {
  all: 'All sources',
  plex: 'Plex only',
  jellyfin: 'Jellyfin only (OPDS for now)',
  opds: 'OPDS only (Calibre-Web)',
  'kavita-opds': 'Kavita through OPDS',
  storyteller: 'Storyteller only',
  audiobookshelf: 'Audiobookshelf only',
  'on-device': 'On device only, no servers',
}

export const parseDevSeedPreset = (value: unknown): DevSeedPreset | null =>
  DEV_SEED_PRESETS.find((preset) => preset === value) ?? null

type Connect = (dispatch: AppDispatch) => Promise<unknown>
type DevSeedStep = {
  preset: DevSeedPreset
  label: string
  /** Undefined when the login for this step is missing. */
  connect: Connect | undefined
  missing: string
}
export type DevSeedResult = { added: string[]; missing: string[]; failed: string[] }

const connectPlex = (plex: DevSeedFile['plex']): Connect | undefined =>
  plex &&
  (async (dispatch) => {
    const { serverUuid } = await dispatch(
      plexEndpoints.endpoints.setActivePlexLibrary.initiate({ ...plex, connections: null }),
    ).unwrap()
    dispatch(plexSyncRequested({ serverUuid }))
  })

const connectCatalog = (catalog: DevSeedFile['kavita']): Connect | undefined =>
  catalog && ((dispatch) => addOpdsServer(dispatch, { ...catalog, baseUrl: catalog.opdsUrl }))

const testServerStep = (preset: DevSeedPreset, label: string, available: boolean, connect: Connect) => ({
  preset,
  label,
  connect: available ? connect : undefined,
  missing: `${label} (no test server login in this build)`,
})
const seedFileStep = (preset: DevSeedPreset, label: string, source: string, connect?: Connect) => ({
  preset,
  label,
  connect,
  missing: `${source} (not in the seed file)`,
})

/** Returns the steps of a preset in the order in which they run. */
function planDevSeed(preset: DevSeedPreset, file: DevSeedFile): DevSeedStep[] {
  const { storyteller, audiobookshelf, calibreWeb } = getAutoAddConfig()
  return [
    testServerStep('storyteller', 'Storyteller', storyteller.available, autoAddStorytellerServer),
    testServerStep('audiobookshelf', 'Audiobookshelf', audiobookshelf.available, autoAddAudiobookshelfServer),
    testServerStep('opds', 'Calibre-Web OPDS', calibreWeb.available, autoAddCalibreWebServer),
    seedFileStep('plex', 'Plex', 'Plex', connectPlex(file.plex)),
    seedFileStep('kavita-opds', 'Kavita OPDS', 'Kavita', connectCatalog(file.kavita)),
    seedFileStep('jellyfin', 'Jellyfin OPDS', 'Jellyfin', connectCatalog(file.jellyfin)),
  ].filter((step) => preset === 'all' || preset === step.preset)
}

/** Reads and deletes the file. It contains unencrypted logins, so it is deleted even if it can't be used. */
async function takeSeedFile(): Promise<DevSeedFile> {
  const uri = dataDirectory + DEV_SEED_FILE_NAME
  if (!(await files.exists(uri))) return {}
  const text = await files.readText(uri).finally(() => files.deleteAsync(uri).catch(() => {}))
  try {
    return parseDevSeedFile(text)
  } catch (error) {
    throw new Error(`Seed file: ${syncErrorMessage(error)}`, { cause: error })
  }
}

/** Replaces every server with those of the preset. The caller checks that this is a developer build, and asks first. */
export async function runDevSeed(dispatch: AppDispatch, preset: DevSeedPreset): Promise<DevSeedResult> {
  const file = await takeSeedFile()
  await runDevReset(dispatch, 'servers', { reload: false })

  const result: DevSeedResult = { added: [], missing: [], failed: [] }
  for (const { label, connect, missing } of planDevSeed(preset, file)) {
    if (!connect) {
      result.missing.push(missing)
      continue
    }
    try {
      await connect(dispatch)
      result.added.push(label)
    } catch (error) {
      // The message could contain an address with a key
      logger.warn(`[dev-seed] ${label} failed: ${error instanceof Error ? error.name : 'error'}`)
      result.failed.push(label)
    }
  }
  const [added, failed] = [result.added, result.failed].map((labels) => labels.join(',') || 'none')
  logger.info(`[dev-seed] ${preset}: added=${added} missing=${result.missing.length} failed=${failed}`)
  return result
}
