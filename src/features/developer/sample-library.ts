import { delay } from 'es-toolkit/promise'
import { logger } from '#app/core/logging/logger.ts'
import { getLocalContentKeyMatches } from '#app/database/books/lookups.ts'
import { linkBooks } from '#app/database/links/link-groups.ts'
import { setLinkingMode } from '#app/database/links/linking-mode.ts'
import { setEntryProgression } from '#app/database/positions/positions.ts'
import { getPreferences } from '#app/database/preferences.ts'
import { routeFileImport } from '#app/features/import/route-import.ts'
import { localContentKeyFor } from '#app/features/import/save-import.ts'
import { files } from '#app/platform/storage/files.ts'
import { dataDirectory } from '#app/platform/storage/folders.ts'
import { preferenceEndpoints } from '#app/store/preference-endpoints.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { groupSampleWorks, parseSampleManifest, SAMPLE_LIBRARY_MANIFEST } from './sample-manifest.ts'

const SAMPLE_LIBRARY_DIR = 'ci-samples'
/** The time between the last reading times of two works, so that they are sorted in the manifest's order. */
const SAMPLE_PROGRESS_STEP_MS = 600_000
const IMPORT_TIMEOUT_MS = 180_000
const IMPORT_POLL_MS = 500

const folder = `${dataDirectory}${SAMPLE_LIBRARY_DIR}/`

const warnOf = (what: string) => (error: unknown) =>
  logger.warn(`[samples] ${what}: ${error instanceof Error ? error.message : 'error'}`)

const findBook = async (contentKey: string) => (await getLocalContentKeyMatches(contentKey))[0]?.uuid

async function importSample(dispatch: AppDispatch, name: string): Promise<{ uuid: string; isNew: boolean }> {
  const url = folder + encodeURIComponent(name)
  if (!(await files.exists(url))) throw new Error('file missing')
  const contentKey = await localContentKeyFor(url)
  if (!contentKey) throw new Error('file unreadable')
  const known = await findBook(contentKey)
  if (known) return { uuid: known, isNew: false }

  // The import runs in a listener and returns no result
  await routeFileImport(dispatch, { url, name, source: 'seed' })
  const deadline = Date.now() + IMPORT_TIMEOUT_MS
  for (;;) {
    const uuid = await findBook(contentKey)
    if (uuid) return { uuid, isNew: true }
    if (Date.now() >= deadline) throw new Error('import timed out')
    await delay(IMPORT_POLL_MS)
  }
}

async function turnOnCombineVersions(dispatch: AppDispatch): Promise<void> {
  if ((await getPreferences()).autoLinkBooks) return
  const { updateGlobalPreference } = preferenceEndpoints.endpoints
  await dispatch(updateGlobalPreference.initiate({ name: 'autoLinkBooks', value: true })).unwrap()
  setLinkingMode(true)
}

/** Imports the books that a test script has put into the documents folder, links them by work, and deletes the folder. */
export async function runSampleLibrary(dispatch: AppDispatch) {
  const manifest = folder + SAMPLE_LIBRARY_MANIFEST
  if (!(await files.exists(manifest))) throw new Error(`no ${SAMPLE_LIBRARY_DIR} folder`)
  const books = parseSampleManifest(await files.readText(manifest))

  const counts = { imported: 0, alreadyThere: 0, linked: 0 }
  const failed: string[] = []
  const uuidOfFile = new Map<string, string>()
  for (const { file } of books)
    try {
      const { uuid, isNew } = await importSample(dispatch, file)
      uuidOfFile.set(file, uuid)
      counts[isNew ? 'imported' : 'alreadyThere']++
    } catch (error) {
      warnOf(`${file} failed`)(error)
      failed.push(file)
    }

  const works = groupSampleWorks(books).map((group) => ({
    ...group,
    uuids: group.books.flatMap(({ file }) => uuidOfFile.get(file) ?? []),
  }))
  for (const { work, uuids } of works)
    if (uuids.length > 1)
      await linkBooks(uuids, { origin: 'manual', reason: 'sample library' }).then(
        () => counts.linked++,
        warnOf(`${work} not linked`),
      )
  if (counts.linked) await turnOnCombineVersions(dispatch).catch(warnOf('Combine Versions not turned on'))

  const now = Date.now()
  for (const [index, { work, uuids, progress }] of works.entries()) {
    if (!progress || !uuids[0]) continue
    const locator = { href: '', type: '', locations: { totalProgression: progress } }
    await setEntryProgression(uuids[0], locator, now - index * SAMPLE_PROGRESS_STEP_MS).catch(
      warnOf(`${work} progress not put`),
    )
  }

  await files.deleteAsync(folder).catch(() => {})
  const { imported, alreadyThere, linked } = counts
  logger.info(
    `[samples] imported=${imported} alreadyThere=${alreadyThere} linked=${linked} failed=${failed.join(',') || 'none'}`,
  )
  return { ...counts, failed }
}
