import { logger } from '#app/core/logging/logger.ts'
import { defaultPreferences } from '#app/core/preferences/default-preferences.ts'
import { getPreferences, mergeStoredPreferences } from '#app/database/preferences.ts'
import { fetchRecord, logICloudFailure, putRecord } from '#app/features/icloud-sync/cloud-records.ts'
import {
  joinNamedLists,
  mergePulledValue,
  type PreferenceName,
  preferenceRecordName,
  syncablePreferenceKeys,
  syncableValue,
} from '#app/features/icloud-sync/preference-scopes.ts'
import { type PreferenceChange, preferenceEndpoints } from '#app/store/preference-endpoints.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { countsLine, numberOf, openSnapshots, type Snapshot } from './pass-helpers.ts'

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
  const remoteChanged = !!remote && (!snapshot || remote.timestamp > snapshot.timestamp)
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

export async function syncSettingsOnce(dispatch: AppDispatch) {
  const [preferences, snapshots] = await Promise.all([getPreferences(), openSnapshots('icloudSyncState')])
  const snapshotIn = snapshots.size
  const counts = { pushed: 0, pulled: 0, skipped: 0, failed: 0, remoteMissing: 0 }
  const pulled: PreferenceChange[] = []

  /** Returns the default before the first sync: what differs from it was set on this device. */
  function lastSynced(name: PreferenceName): unknown {
    try {
      return JSON.parse(snapshots.get(preferenceRecordName(name)!)!.value)
    } catch {
      return defaultPreferences[name]
    }
  }
  async function push(name: PreferenceName, value: string, remote: Snapshot | undefined) {
    logger.info(`[icloud-sync] push "${name}"`)
    // Later than the record, even if the clock of its device is ahead
    const written = { value, timestamp: Math.max(Date.now(), (remote?.timestamp ?? 0) + 1) }
    const recordName = preferenceRecordName(name)!
    await putRecord(recordName, 'Setting', written)
    snapshots.set(recordName, written)
  }

  async function pull(name: PreferenceName, local: string, remote: Snapshot) {
    let theirs: unknown
    try {
      theirs = decodeSetting(name, remote.value, preferences[name])
    } catch {
      logICloudFailure(
        'settings',
        `[icloud-sync] undecodable remote value for "${name}", leaving local value alone`,
      )
      counts.failed++
      return
    }
    const value = joinNamedLists(name, lastSynced(name), preferences[name], theirs)
    const joined = encodeSettingValue(name, value)
    // In the form in which this device writes it, with its own defaults; otherwise it would look changed here
    const known = encodeSettingValue(name, theirs)
    if (joined === known)
      snapshots.set(preferenceRecordName(name)!, { value: known, timestamp: remote.timestamp })
    else await push(name, joined, remote)
    if (joined !== local) pulled.push({ name, value } as PreferenceChange)
    counts.pulled++
  }

  async function syncSetting(name: PreferenceName) {
    const recordName = preferenceRecordName(name)!
    const local = encodeSettingValue(name, preferences[name])
    const record = await fetchRecord(recordName)
    const remote =
      typeof record?.value === 'string'
        ? { value: record.value, timestamp: numberOf(record.timestamp) }
        : undefined
    if (!remote) counts.remoteMissing++
    const action = reconcileSetting(local, snapshots.get(recordName), remote)
    if (action === 'push') {
      await push(name, local, remote)
      counts.pushed++
    } else if (action === 'pull' && remote) await pull(name, local, remote)
    else counts.skipped++
  }

  let failuresInARow = 0
  for (const name of syncablePreferenceKeys()) {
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
  // Like a change by the user, so that the theme, the icon and others are updated
  for (const change of pulled)
    await dispatch(preferenceEndpoints.endpoints.updateGlobalPreference.initiate(change)).unwrap()
  await snapshots.save()
  logger.info(
    `[icloud-sync] settings pass: ${countsLine({ ...counts, snapshotIn, snapshotOut: snapshots.size })}`,
  )
  return { ...counts, pulledKeys: pulled.map(({ name }) => name) }
}
