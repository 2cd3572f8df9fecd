import type { Ref } from 'react'
import { TrueSheet, useSheetSurfaceProps, type SheetHandle, type TrueSheetProps } from './true-sheet.tsx'

/** A sheet that is as high as its content, over a dimmed page. */
export const BottomSheet = (
  props: Pick<TrueSheetProps, 'children' | 'onDidDismiss'> & {
    ref?: Ref<SheetHandle>
    /** The label for screen readers. */
    label?: string
    detents: readonly ['auto']
  },
) => <TrueSheet {...useSheetSurfaceProps()} grabber {...(props as TrueSheetProps)} />
