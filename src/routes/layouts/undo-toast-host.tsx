import { useEffect, useEffectEvent, useState } from 'react'
import { View } from 'react-native'
import Animated, { SlideInUp } from 'react-native-reanimated'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useOverlayInsets } from '#app/features/navigation/overlay-insets.ts'
import { DRAWN_BY_BROWSER } from '#app/platform/system.ts'
import { useAppDispatch, useAppSelector } from '#app/store/hooks.ts'
import { forgetUndo, runUndo, undoToastDismissed } from '#app/store/undo-toast.ts'
import { Toast } from '#app/ui/messages/toast.tsx'

/** Who finds the way by keys or by ear needs longer to get to the toast's button. */
const KEYBOARD_EXTRA_MS = 15_000
/** The player's tabs reach further down than the reader's bar. */
const PLAYER_HEADER_HEIGHT = 72
const isUsedByKeyboard = () => DRAWN_BY_BROWSER && document.querySelector(':focus-visible:not(h1)') !== null

/** Shows the current toast, above the bars at the bottom or below the header. Ctrl+Z presses its Undo, too. */
export function UndoToastHost({ placement = 'bottom' }: { placement?: 'bottom' | 'top' }) {
  const toast = useAppSelector((state) => state.undoToast.current)
  const dispatch = useAppDispatch()
  const { top } = useSafeAreaInsets()
  const { bottom, ...sides } = useOverlayInsets()
  // While the pointer or the focus is on it, somebody is about to press it
  const [held, setHeld] = useState(false)
  useEffect(() => {
    if (!toast || held) return
    const { id, expiresAt } = toast
    const timer = setTimeout(
      () => {
        forgetUndo(id)
        dispatch(undoToastDismissed({ id }))
      },
      Math.max(0, expiresAt - Date.now()) + (isUsedByKeyboard() ? KEYBOARD_EXTRA_MS : 0),
    )
    return () => clearTimeout(timer)
  }, [toast, held, dispatch])
  function press() {
    if (!toast) return
    setHeld(false)
    void runUndo(toast.id)
    dispatch(undoToastDismissed({ id: toast.id }))
  }
  const undoByKey = useEffectEvent(press)
  const undoable = toast !== null && (toast.undoable ?? true)
  useEffect(() => {
    if (!undoable || !DRAWN_BY_BROWSER) return
    const onKeyDown = (event: KeyboardEvent) => {
      const isUndo = (event.ctrlKey || event.metaKey) && !event.shiftKey && event.key.toLowerCase() === 'z'
      if (!isUndo || (event.target as Element).closest?.('input, textarea')) return
      event.preventDefault()
      undoByKey()
    }
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [undoable])

  const atTop = placement === 'top'
  return (
    // Always rendered, because screen readers announce only changes in an existing element
    <View
      accessibilityLiveRegion="polite"
      pointerEvents="box-none"
      className="absolute z-100 items-center"
      {...{
        onMouseEnter: () => setHeld(true),
        onMouseLeave: () => setHeld(false),
        onFocus: () => setHeld(true),
        onBlur: () => setHeld(false),
      }}
      style={[sides, atTop ? { top: Math.max(top, 12) + PLAYER_HEADER_HEIGHT } : { bottom }]}
    >
      {toast && (
        <Animated.View
          key={toast.id}
          {...(atTop && { entering: SlideInUp.duration(220) })}
          pointerEvents="box-none"
          className="w-full items-center"
        >
          <Toast
            message={toast.message}
            actionLabel={toast.actionLabel}
            undoable={toast.undoable ?? true}
            onPress={press}
          />
        </Animated.View>
      )}
    </View>
  )
}
