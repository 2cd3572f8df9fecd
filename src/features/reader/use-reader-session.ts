import { type RefObject, useEffect, useEffectEvent } from 'react'
import { flushVoduroUi, resetVoduroUi } from '#app/features/reader/chrome/ui-visibility.ts'
import { syncHighlights } from '#app/features/reader/contents/endpoints.ts'
import { onAppState } from '#app/platform/app-state.ts'
import { activateKeepAwake, deactivateKeepAwake } from '#app/platform/keep-awake.ts'
import { voduroSessionEnded } from '#app/store/actions.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import { useUpdateGlobalPreferenceMutation } from '#app/store/preference-endpoints.ts'

/**
 * Keeps the screen on while a book is in the reader, gets the highlights that were made on its server, and ends the
 * session when the user leaves.
 */
export function useReaderSession({
  bookUuid,
  keepAwake,
  storedMenus,
  hasReadLastPage,
}: {
  bookUuid: string
  keepAwake: boolean
  storedMenus: boolean
  hasReadLastPage: RefObject<boolean>
}): void {
  const dispatch = useAppDispatch()
  useEffect(() => {
    if (!keepAwake) return
    activateKeepAwake('voduro')
    return () => deactivateKeepAwake('voduro')
  }, [keepAwake])

  // They can be located only while the text is open
  useEffect(() => void syncHighlights(bookUuid), [bookUuid])

  const [update] = useUpdateGlobalPreferenceMutation()
  const endSession = useEffectEvent((reason: 'backgrounded' | 'closed') => {
    dispatch(voduroSessionEnded({ reason, bookUuid, onLastPage: hasReadLastPage.current }))
    flushVoduroUi(storedMenus, (value) => update({ name: 'showVoduroUi', value }))
  })
  useEffect(() => {
    const stopListening = onAppState((state) => {
      if (state !== 'active') endSession('backgrounded')
    })
    return () => {
      stopListening()
      endSession('closed')
      resetVoduroUi()
    }
  }, [])
}
