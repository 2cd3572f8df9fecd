import { isEqual } from 'es-toolkit/predicate'
import { logger } from '#app/core/logging/logger.ts'
import { defaultPreferences } from '#app/core/preferences/default-preferences.ts'
import { getPreferences, mergeStoredPreferences } from '#app/database/preferences.ts'
import { fetchRecords, logICloudFailure, putRecord } from '#app/features/icloud-sync/cloud-records.ts'
import {
  hasNamedList,
  joinNamedLists,
  type ListEdits,
  mergePulledValue,
  type PreferenceName,
  preferenceRecordName,
  syncablePreferenceKeys,
  syncableValue,
  withEntries,
} from '#app/features/icloud-sync/preference-scopes.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import { type PreferenceChange, preferenceEndpoints } from '#app/store/preference-endpoints.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { countsLine, decodeEntries, numberOf, openSnapshots, type Snapshot } from './pass-helpers.ts'

const ABORT_AFTER_CONSECUTIVE_FAILURES = 3

const encodeSettingValue = (name: string, value: unknown) =>
  JSON.stringify(syncableValue(name, value) ?? null)

/**
 * When both sides have changed, the record wins, so that a rarely used device can't overwrite the others. Only named lists
 * in it, such as the colour themes, are joined.
 */
function reconcileSetting(
  local: string,
  snapshot: Snapshot | undefined,
  remote: Snapshot | undefined,
): 'push' | 'pull' | 'noop' {
  const localChanged = local !== snapshot?.value
  // A device that was restored from a backup writes its settings again, changed or not
  const remoteChanged =
    !!remote && (!snapshot || (remote.timestamp > snapshot.timestamp && remote.value !== snapshot.value))
  if (remoteChanged) return localChanged || remote.value !== local ? 'pull' : 'noop'
  return localChanged ? 'push' : 'noop'
}

/** Throws for invalid JSON. A value of the wrong type is replaced by the default, like a stored one. */
function decodeSetting(name: PreferenceName, text: string, local: unknown): unknown {
  const pulled = mergePulledValue(name, JSON.parse(text), local)
  const byDefault: unknown = defaultPreferences[name]
  if (pulled instanceof Object && byDefault !== null && !(byDefault instanceof Object)) return byDefault
  return mergeStoredPreferences([{ name, value: JSON.stringify(pulled) }])[name]
}

/** Without a page, the settings of other devices wait for the next start, when the theme, the icon and others follow. */
export async function syncSettingsOnce(dispatch?: AppDispatch) {
  const [preferences, snapshots] = await Promise.all([getPreferences(), openSnapshots('icloudSyncState')])
  const before = new Map(snapshots)
  const names = syncablePreferenceKeys()
  // Together, as the device looks through the synced folder for each request
  const records = await fetchRecords(names.map((name) => preferenceRecordName(name)!))
  const counts = { pushed: 0, pulled: 0, skipped: 0, failed: 0, remoteMissing: 0 }
  const pulled: PreferenceChange[] = []

  /**
   * Returns the default before the first sync: what differs from it was set on this device. After a restore it is unknown.
   */
  function lastSynced(name: PreferenceName): unknown {
    const snapshot = snapshots.get(preferenceRecordName(name)!)
    if (!snapshot) return defaultPreferences[name]
    try {
      return JSON.parse(snapshot.value)
    } catch {
      return undefined
    }
  }
  async function push(
    name: PreferenceName,
    value: string,
    remote: Snapshot | undefined,
    edits?: ListEdits,
  ): Promise<void> {
    logger.info(`[icloud-sync] push "${name}"`)
    // Later than the record, even if the clock of its device is ahead
    const written = { value, timestamp: Math.max(Date.now(), (remote?.timestamp ?? 0) + 1) }
    const recordName = preferenceRecordName(name)!
    const list = edits && { edits: JSON.stringify(edits), editsAt: written.timestamp }
    await putRecord(recordName, 'Setting', { ...written, ...list })
    snapshots.set(recordName, written)
    // If the app closes now, a later change must not take this value for one from another device
    await snapshots.save()
    counts.pushed++
  }

  /** Returns undefined for a record that can't be read. */
  function decodeRemote(name: PreferenceName, { value }: Snapshot): { theirs: unknown } | undefined {
    try {
      return { theirs: decodeSetting(name, value, preferences[name]) }
    } catch {
      logICloudFailure(
        'settings',
        `[icloud-sync] undecodable remote value for "${name}", leaving local value alone`,
      )
      counts.failed++
      return undefined
    }
  }
  function take(name: PreferenceName, value: unknown) {
    pulled.push({ name, value } as PreferenceChange)
    counts.pulled++
  }

  async function syncNamedList(
    name: PreferenceName,
    local: string,
    { remote, edits, keepsOurs }: { remote: Snapshot; edits: ListEdits; keepsOurs: boolean },
  ): Promise<void> {
    const decoded = decodeRemote(name, remote)
    if (!decoded) return
    const { theirs } = decoded
    const ours = preferences[name]
    const joined = joinNamedLists(name, { base: lastSynced(name), ours, theirs, edits })
    const whole = withEntries(name, keepsOurs ? ours : theirs, joined.entries)
    const value = decodeSetting(name, JSON.stringify(whole), ours)
    const [text, known] = [encodeSettingValue(name, value), encodeSettingValue(name, theirs)]
    if (text !== known) await push(name, text, remote, joined.edits)
    else snapshots.set(preferenceRecordName(name)!, { value: known, timestamp: remote.timestamp })
    if (text !== local) take(name, value)
    else if (text === known) counts.skipped++
  }

  async function syncSetting(name: PreferenceName) {
    const recordName = preferenceRecordName(name)!
    const local = encodeSettingValue(name, preferences[name])
    const record = records.get(recordName)
    const remote =
      typeof record?.value === 'string'
        ? { value: record.value, timestamp: numberOf(record.timestamp) }
        : undefined
    if (!remote) counts.remoteMissing++
    const action = reconcileSetting(local, snapshots.get(recordName), remote)
    if (hasNamedList(name)) {
      // An earlier version of the app doesn't know the edits. Its list replaces the earlier ones
      const since = record?.editsAt === record?.timestamp ? 0 : numberOf(record?.timestamp)
      const edits = Object.fromEntries(
        decodeEntries(record?.edits, ({ entry, updatedAt }) =>
          numberOf(updatedAt) < since
            ? null
            : { entry: isRecord(entry) ? entry : null, updatedAt: numberOf(updatedAt) },
        ),
      )
      if (remote) return syncNamedList(name, local, { remote, edits, keepsOurs: action !== 'pull' })
      const theirs = defaultPreferences[name]
      const first = joinNamedLists(name, { base: theirs, ours: preferences[name], theirs, edits })
      if (action === 'push') return push(name, local, remote, first.edits)
    }
    if (action === 'push') return push(name, local, remote)
    const decoded = action === 'pull' && remote && decodeRemote(name, remote)
    if (decoded) {
      const known = encodeSettingValue(name, decoded.theirs)
      if (known !== local) pulled.push({ name, value: decoded.theirs } as PreferenceChange)
      // In the form in which this device writes it, with its own defaults; otherwise it would look changed here
      snapshots.set(recordName, { value: known, timestamp: remote.timestamp })
      counts.pulled++
    } else if (action === 'noop') counts.skipped++
    return undefined
  }

  let failuresInARow = 0
  for (const name of names) {
    if (failuresInARow >= ABORT_AFTER_CONSECUTIVE_FAILURES) {
      logICloudFailure(
        'settings',
        `[icloud-sync] settings pass aborted after ${failuresInARow} consecutive failures, CloudKit unreachable?`,
      )
      counts.failed++
      break
    }
    try {
      await syncSetting(name)
      failuresInARow = 0
    } catch (error) {
      logICloudFailure('settings', `[icloud-sync] key "${name}" failed`, error)
      counts.failed++
      failuresInARow++
    }
  }
  for (const change of pulled) {
    // Like a change by the user, so that the theme, the icon and others are updated
    const update = preferenceEndpoints.endpoints.updateGlobalPreference.initiate(change)
    const recordName = preferenceRecordName(change.name)!
    const last = before.get(recordName)
    // If the user has changed it during this pass, the next one compares that with the record
    if (dispatch && isEqual((await getPreferences())[change.name], preferences[change.name]))
      await dispatch(update).unwrap()
    else if (last) snapshots.set(recordName, last)
    else snapshots.delete(recordName)
  }
  await snapshots.save()
  logger.info(
    `[icloud-sync] settings pass: ${countsLine({ ...counts, snapshotIn: before.size, snapshotOut: snapshots.size })}`,
  )
  return { ...counts, pulledKeys: pulled.map(({ name }) => name) }
}
