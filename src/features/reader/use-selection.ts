import { type RefObject, useEffect, useState } from 'react'
import { isOtherPlaceChosen } from '#app/features/readalong/reader-follow.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { EPUBViewHandle, EPUBViewProps } from '#app/platform/reader/epub-view.tsx'
import { onAction } from '#app/store/listening.ts'

type Selected = { x: number; y: number; height: number; locator: Locator; highlightUuid: string | null }

/** The text that the user has selected, or the highlight that was tapped, for which a menu is shown. */
export function useSelection(
  view: RefObject<EPUBViewHandle | null>,
  pageLocator: Locator,
  pageNumber: number | null,
) {
  const [selected, setSelected] = useState<(Selected & { since: Locator }) | null>(null)
  /** `since` is the place that the view was to show when the user began to select. */
  const select = (now: Selected) => setSelected((before) => ({ ...now, since: before?.since ?? pageLocator }))
  useEffect(() => onAction(isOtherPlaceChosen, () => setSelected(null)), [])
  const events = {
    onSelection(selection) {
      if ('cleared' in selection) return setSelected(null)
      const { locator } = selection
      // A highlight is listed with the number that its page shows, even if it is far below the page's start
      const position = pageNumber ?? locator.locations?.position
      select({
        ...selection,
        locator: { ...locator, locations: { ...locator.locations, position } },
        highlightUuid: null,
      })
    },
    onHighlightTap: ({ decoration, ...box }) =>
      select({ ...box, locator: pageLocator, highlightUuid: decoration }),
  } satisfies Pick<EPUBViewProps, 'onSelection' | 'onHighlightTap'>
  return {
    selected,
    /** Whether a voice has read on since. It doesn't turn the page away from what is selected. */
    holdsPage: selected !== null && selected.since !== pageLocator,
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
