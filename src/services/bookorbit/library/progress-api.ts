import { clamp } from 'es-toolkit/math'
import type { BookFormat } from '#app/database/schema.ts'
import type { SyncPlace } from '#app/features/positions/server-sync/server-rules.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import { textOrNull } from '#app/lib/json/loose-json.ts'
import { clockLeadOf } from '#app/lib/time/server-clocks.ts'
import { randomUUID } from '#app/platform/random.ts'
import { type BookOrbitClient, withBody } from '#app/services/bookorbit/client.ts'
import { hasStatus } from '#app/services/bookorbit/errors.ts'
import type { BookOrbitBook } from '#app/services/bookorbit/records.ts'
import {
  fail,
  isAbsent,
  isCount,
  isMeasure,
  record,
  records,
  string,
} from '#app/services/bookorbit/validators.ts'
import { audioManifest, type BookOrbitAudioManifest } from './audio-manifest.ts'
import { isPointCfi, MAX_CFI_LENGTH, parsePointCfi } from './cfi.ts'
import { fileFor } from './mapping.ts'

type TextFormat = 'ebook' | 'readaloud'
type AudioBaseline = { kind: 'audio'; revision: number; manifest: BookOrbitAudioManifest }
type TextBaseline = { kind: 'text'; format: TextFormat; fileId: number }
/** What reading a position returns and writing one requires. */
export type OrbitBaseline = AudioBaseline | TextBaseline
export type OrbitProgress = { place: SyncPlace | null; baseline: OrbitBaseline; cfi?: string }

function placeOf({ baseUrl }: BookOrbitClient, percentage: unknown, stamp: unknown): SyncPlace | null {
  if (isAbsent(stamp)) return null
  if (!isMeasure(percentage) || percentage > 100) fail('Invalid BookOrbit reading progress.')
  const at = Date.parse(string(stamp)) - clockLeadOf(baseUrl)
  return Number.isNaN(at) ? fail('Invalid BookOrbit progress timestamp.') : { fraction: percentage / 100, at }
}

async function readAudioProgress(client: BookOrbitClient, bookId: number): Promise<OrbitProgress> {
  const manifest = await audioManifest(client, bookId)
  // Without a state, servers answer with 404 or with null
  const answer = await client.json(`/audiobooks/${bookId}/playback-state`).catch((error: unknown) => {
    if (hasStatus(error, 404)) return null
    throw error
  })
  if (answer === null) return { place: null, baseline: { kind: 'audio', revision: 0, manifest } }
  // The audio may have changed since the position was stored, but the fraction of the book is still valid
  const { revision, percentage, capturedAt } = record(answer)
  if (!isCount(revision)) fail('Invalid BookOrbit playback revision.')
  return { place: placeOf(client, percentage, capturedAt), baseline: { kind: 'audio', revision, manifest } }
}

export async function readProgress(
  client: BookOrbitClient,
  book: BookOrbitBook,
  format: BookFormat,
): Promise<OrbitProgress> {
  if (format === 'audiobook') return readAudioProgress(client, book.id)
  const fileId = fileFor(book, format).id
  const { items } = record(await client.json(`/reading-progress?fileId=${fileId}`))
  const item = records(items).find((each) => each.fileId === fileId)
  const cfi = isRecord(item?.text) && textOrNull(item.text.cfi)
  return {
    place: placeOf(client, item?.percentage, item?.updatedAt),
    baseline: { kind: 'text', format, fileId },
    ...(cfi && cfi.length <= MAX_CFI_LENGTH && parsePointCfi(cfi) && { cfi }),
  }
}

/** Null when a duration is unknown. */
function assetAt(fraction: number, { assets, totalDurationMs }: BookOrbitAudioManifest) {
  if (!totalDurationMs || assets.some(({ durationMs }) => !durationMs)) return null
  let left = fraction * totalDurationMs
  for (const asset of assets) {
    const duration = asset.durationMs ?? 0
    if (left <= duration || asset === assets.at(-1))
      return { assetId: asset.assetId, positionMs: Math.floor(clamp(left, 0, duration)) }
    left -= duration
  }
  return null
}

/**
 * Returns false when the server refused the position or it can't be written. `cfi` is a point in the baseline's file.
 */
export async function writeProgress(
  client: BookOrbitClient,
  baseline: OrbitBaseline,
  { fraction, at }: SyncPlace,
  cfi: string | null,
): Promise<boolean> {
  if (!(fraction >= 0 && fraction <= 1) || !Number.isFinite(at)) return false
  const editedAt = new Date(at + clockLeadOf(client.baseUrl)).toISOString()
  if (baseline.kind === 'text') {
    const { fileId } = baseline
    const write = {
      fileId,
      kind: 'text',
      percentage: fraction * 100,
      editedAt,
      text: { cfi: isPointCfi(cfi) ? cfi : null, page: null },
    }
    const { results } = record(await client.json('/reading-progress', withBody('PUT', { writes: [write] })))
    return records(results).some((result) => result.fileId === fileId && result.status === 'saved')
  }
  const { manifest, revision } = baseline
  const point = assetAt(fraction, manifest)
  if (!point) return false
  const state = {
    ...point,
    capturedAt: editedAt,
    operationId: randomUUID(),
    baseRevision: revision,
    manifestRevision: manifest.revision,
  }
  try {
    await client.json(`/audiobooks/${manifest.book.id}/playback-state`, withBody('PUT', state))
    return true
  } catch (error) {
    // The server has a newer state (409) or other audio (412)
    if (hasStatus(error, 409, 412)) return false
    throw error
  }
}
