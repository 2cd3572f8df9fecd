import { type RefObject, useState } from 'react'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { EPUBViewHandle, EPUBViewProps } from '#app/platform/reader/epub-view.tsx'

type Selected = { x: number; y: number; height: number; locator: Locator; highlightUuid: string | null }

/** The text that the user has selected, or the highlight that was tapped, for which a menu is shown. */
export function useSelection(view: RefObject<EPUBViewHandle | null>, pageLocator: Locator) {
  const [selected, setSelected] = useState<Selected | null>(null)
  const events = {
    onSelection: (selection) =>
      setSelected('cleared' in selection ? null : { ...selection, highlightUuid: null }),
    onHighlightTap: ({ decoration, ...box }) =>
      setSelected({ ...box, locator: pageLocator, highlightUuid: decoration }),
  } satisfies Pick<EPUBViewProps, 'onSelection' | 'onHighlightTap'>
  return {
    selected,
    events,
    clear: () => {
      setSelected(null)
      view.current?.clearSelection()
    },
    /** The menu for a highlight would stay behind on the next page. */
    onPageTurned() {
      if (selected?.highlightUuid) setSelected(null)
    },
  }
}
