import { useFocusEffect } from 'expo-router'
import { useCallback, useState } from 'react'
import {
  refreshDeviceBackups,
  refreshICloudBackups,
  useBackupState,
} from '#app/features/backup/backup-state.ts'

/**
 * Returns the backups, and lists them again whenever the page comes into view. Relative dates are computed from
 * `nowMs`, the time of that.
 */
export function useBackups() {
  const [nowMs, setNowMs] = useState(Date.now)
  useFocusEffect(
    useCallback(() => {
      setNowMs(Date.now())
      void refreshDeviceBackups()
      void refreshICloudBackups()
    }, []),
  )
  return { ...useBackupState(), nowMs }
}
