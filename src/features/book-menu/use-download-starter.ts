import { useCallback } from 'react'
import { logger } from '#app/core/logging/logger.ts'
import { isWifiRefusal } from '#app/core/network-policy.ts'
import type { DownloadRequest } from '#app/features/downloads/download-request.ts'
import { bookDownloadEndpoints } from '#app/features/downloads/endpoints.ts'
import { takeFilesInFolder } from '#app/features/import/missing-file.ts'
import { useImportFromDevice } from '#app/features/import/use-import-from-device.ts'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { confirmReplacedRecording } from '#app/features/readalouds/swap-offer.ts'
import { CANCELLED } from '#app/lib/errors/failure-code.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import type { EndpointError } from '#app/store/local-api.ts'
import { prepareActionToast } from '#app/store/undo-toast.ts'

const FALLBACK_MESSAGE = 'Could not start this download. Refresh the library and try again.'

/**
 * All screens start downloads with this. It shows a refusal to the user, and resolves to true when the download was
 * accepted.
 */
export function useDownloadStarter(): (request: DownloadRequest) => Promise<boolean> {
  const dispatch = useAppDispatch()
  const { tabPush } = useTabRouter()
  const { chooseFileOf, chooseFolderOf } = useImportFromDevice()
  return useCallback(
    async function start(request): Promise<boolean> {
      const { error } = await dispatch(
        bookDownloadEndpoints.endpoints.downloadBook.initiate(request, { track: false }),
      )
      if (!error) return true
      const refusal: Partial<EndpointError> & { message?: string } = error
      if (refusal.code === 'DOWNLOAD_LIMIT_FULL') {
        const openDownloads = async () => tabPush('settings/downloads')
        dispatch(
          prepareActionToast(
            'Storage full. This would go over your download limit.',
            'Downloads',
            openDownloads,
          ),
        )
        return false
      }
      if (refusal.code === 'REPLACES_RECORDING')
        return (
          (await confirmReplacedRecording(refusal.error)) && start({ ...request, replacesRecording: true })
        )
      if (refusal.code === 'FILE_NEEDED') {
        const { bookUuid, format } = request
        if (await takeFilesInFolder(dispatch, bookUuid, format)) return true
        const answer = await showAlert('Choose the File', refusal.error, [
          { text: 'Choose File' },
          ...(format === 'audiobook' ? [{ text: 'Choose Folder' } as const] : []),
          { text: 'Cancel', style: 'cancel' },
        ])
        if (answer === 'Choose File') await chooseFileOf(bookUuid)
        if (answer === 'Choose Folder') chooseFolderOf(bookUuid)
        return false
      }
      logger.warn(`[useDownloadStarter] download failed: ${refusal.message ?? JSON.stringify(error)}`)
      // The user closed a site's check
      if (refusal.error === CANCELLED) return false
      // The endpoint has already shown this refusal, as "Download blocked"
      const wasShown = !request.forOpen && !request.silentPolicyBlock && isWifiRefusal(refusal)
      if (!wasShown) void showAlert('Download failed', refusal.error || FALLBACK_MESSAGE)
      return false
    },
    [dispatch, chooseFileOf, chooseFolderOf, tabPush],
  )
}
