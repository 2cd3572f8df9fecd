import { useEffect } from 'react'
import { View } from 'react-native'
import Animated, { SlideInUp } from 'react-native-reanimated'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useOverlayInsets } from '#app/features/navigation/overlay-insets.ts'
import { useAppDispatch, useAppSelector } from '#app/store/hooks.ts'
import { forgetUndo, runUndo, undoToastDismissed } from '#app/store/undo-toast.ts'
import { Toast } from '#app/ui/toast.tsx'

/** Shows the current toast, above the bars at the bottom or below the header. */
export function UndoToastHost({ placement = 'bottom' }: { placement?: 'bottom' | 'top' }) {
  const toast = useAppSelector((state) => state.undoToast.current)
  const dispatch = useAppDispatch()
  const { top } = useSafeAreaInsets()
  const { bottom, ...sides } = useOverlayInsets()
  useEffect(() => {
    if (!toast) return
    const { id, expiresAt } = toast
    const timer = setTimeout(
      () => {
        forgetUndo(id)
        dispatch(undoToastDismissed({ id }))
      },
      Math.max(0, expiresAt - Date.now()),
    )
    return () => clearTimeout(timer)
  }, [toast, dispatch])

  const atTop = placement === 'top'
  return (
    // Always rendered, because screen readers announce only changes in an existing element
    <View
      accessibilityLiveRegion="polite"
      pointerEvents="box-none"
      className="absolute z-100 items-center"
      style={[sides, atTop ? { top: top + 56 } : { bottom }]}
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
            onPress={() => {
              void runUndo(toast.id)
              dispatch(undoToastDismissed({ id: toast.id }))
            }}
          />
        </Animated.View>
      )}
    </View>
  )
}
