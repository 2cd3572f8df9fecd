import { type RefObject, useEffect, useEffectEvent } from 'react'
import { nativePlayer } from '#app/core/native/native-player.ts'
import { getIsPlaying } from '#app/features/playback/selectors.ts'
import { SELECTION_MENU_ID } from '#app/features/reader/chrome/selection-placement.ts'
import { useGlobalReadingSettings } from '#app/features/reader/settings/reading-preferences.ts'
import { volumeKeyToastMessage, volumeKeyViewProps } from '#app/features/reader/settings/volume-keys.ts'
import type { EPUBViewHandle } from '#app/platform/reader/epub-view.tsx'
import { DRAWN_BY_BROWSER } from '#app/platform/system.ts'
import { useAppDispatch, useAppSelector } from '#app/store/hooks.ts'
import { prepareNoticeToast } from '#app/store/undo-toast.ts'
import { voduroDiag } from './diagnostics.ts'

const FORWARD_KEY_CODES = [93, 117]
const BACKWARD_KEY_CODE = 92
const NOTICE_MS = 2500

/** Page keys of keyboards and remotes, and the volume buttons. Returns the view's properties for the latter. */
export function usePageKeys(
  view: RefObject<EPUBViewHandle | null>,
  reader: {
    visible: boolean
    focused: boolean
    menusUp: boolean
    ownAudioPlaying: boolean
    isNarrating: boolean
  },
) {
  const dispatch = useAppDispatch()
  const playing = useAppSelector(getIsPlaying)
  const onKey = useEffectEvent((keyCode: number) => {
    // The keys are disabled only while narration turns the pages
    if (playing && reader.isNarrating) voduroDiag('key.suppressed', { reason: 'playing' })
    // A reader under another screen gets that screen's keys too
    else if (!reader.visible || !reader.focused) return
    else if (FORWARD_KEY_CODES.includes(keyCode)) view.current?.goForward()
    else if (keyCode === BACKWARD_KEY_CODE) view.current?.goBackward()
  })
  useEffect(() => nativePlayer.addListener('storyteller:keydown', ({ keyCode }) => onKey(keyCode)).remove, [])

  const { voduro, setVoduro, loaded } = useGlobalReadingSettings()
  const onVolumeKeyGesture = ({ otherAudioPlaying }: { otherAudioPlaying: boolean }) => {
    if (!loaded) return
    const on = !voduro.volumeKeyPaging
    void setVoduro({ volumeKeyPaging: on })
    voduroDiag('volumeKeys.switched', { on, otherAudioPlaying })
    dispatch(
      prepareNoticeToast(
        volumeKeyToastMessage(on, { ownAudioPlaying: reader.ownAudioPlaying, otherAudioPlaying }),
        Date.now(),
        NOTICE_MS,
      ),
    )
  }
  return { ...volumeKeyViewProps({ ...reader, settingOn: voduro.volumeKeyPaging }), onVolumeKeyGesture }
}

/**
 * Keys for the reader's overlays: Enter moves the focus to the menu of the selected text, and otherwise shows and hides
 * the menus. Escape closes the selection menu before it does anything else.
 */
export function useOverlayKeys(
  active: boolean,
  actions: { toggleMenus: () => void; closeSelection?: () => void },
): void {
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    if (event.key === 'Enter' && event.target === document.body) {
      event.preventDefault()
      if (actions.closeSelection) document.querySelector<HTMLElement>(`#${SELECTION_MENU_ID} button`)?.focus()
      else actions.toggleMenus()
    }
    if (event.key !== 'Escape' || !actions.closeSelection) return
    event.preventDefault()
    event.stopPropagation()
    actions.closeSelection()
  })
  useEffect(() => {
    if (!active || !DRAWN_BY_BROWSER) return
    const listening = new AbortController()
    window.addEventListener('keydown', (event) => onKey(event), { capture: true, signal: listening.signal })
    return () => listening.abort()
  }, [active])
}
