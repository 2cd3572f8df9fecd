import { useFocusEffect } from 'expo-router'
import { useCallback, useState } from 'react'
import { logger } from '#app/core/logging/logger.ts'
import { listBackups } from '#app/features/backup/backup-folder.ts'
import { shortDate } from '#app/lib/time/days.ts'

/** Returns the day of the newest backup, updated whenever the page comes into view. Empty until it is known. */
export function useLastBackupLabel(): string {
  const [label, setLabel] = useState('')
  useFocusEffect(
    useCallback(() => {
      listBackups().then(
        ([newest]) => setLabel(newest ? shortDate(newest.createdAtMs) : 'Never'),
        (error: unknown) => logger.warn('[backup] list failed', error),
      )
    }, []),
  )
  return label
}
