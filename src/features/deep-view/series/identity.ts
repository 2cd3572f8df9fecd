import { displayNameForRows, seriesKey, seriesUuidsForKey } from '#app/database/books/text.ts'
import {
  buildSeriesRun,
  buildUniverseRun,
  type SeriesRun,
  type UniverseRun,
} from '#app/features/history/series-run.ts'
import { listSeriesEntryFacts, listSeriesNames } from './queries.ts'
import { getUniverse } from './universes.ts'

type SeriesRow = { uuid: string; name: string }
/** All series rows whose names have the same key are one series. A name without a key is a series of its own. */
export type SeriesIdentity = { key: string; name: string; seriesUuids: string[] }

function identityOfKey(rows: readonly SeriesRow[], key: string): SeriesIdentity {
  const seriesUuids = seriesUuidsForKey(rows, key)
  return {
    key,
    seriesUuids,
    name: displayNameForRows(rows.filter(({ uuid }) => seriesUuids.includes(uuid))) || key,
  }
}

function resolveSeriesIdentity(rows: readonly SeriesRow[], uuid: string): SeriesIdentity | null {
  const row = rows.find((each) => each.uuid === uuid)
  if (!row) return null
  const key = seriesKey(row.name)
  return key ? identityOfKey(rows, key) : { key, name: row.name, seriesUuids: [uuid] }
}

export const loadSeriesIdentity = async (uuid: string) => resolveSeriesIdentity(await listSeriesNames(), uuid)

export type UniverseSeries = {
  series: { key: string; name: string; seriesUuid: string | null }
  run: SeriesRun
}
export type UniverseLectern = { uuid: string; name: string; run: UniverseRun<UniverseSeries> }

export async function loadUniverseLectern(uuid: string): Promise<UniverseLectern | null> {
  const [universe, rows] = await Promise.all([getUniverse(uuid), listSeriesNames()])
  if (!universe) return null
  const series = await Promise.all(
    universe.seriesKeys.map(async (key) => {
      const { name, seriesUuids } = identityOfKey(rows, key)
      return {
        series: { key, name, seriesUuid: seriesUuids[0] ?? null },
        run: buildSeriesRun(await listSeriesEntryFacts(seriesUuids)),
      }
    }),
  )
  return { uuid, name: universe.name, run: buildUniverseRun(series) }
}
