import { TrueSheet, useSheetSurfaceProps, type TrueSheetProps } from './true-sheet.tsx'

/** A sheet as tall as its content, over a dimmed page. */
export const BottomSheet = (
  props: Pick<TrueSheetProps, 'ref' | 'children' | 'onDidDismiss'> & { detents: readonly ['auto'] },
) => <TrueSheet {...useSheetSurfaceProps()} grabber {...props} />
