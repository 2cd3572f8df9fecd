import { useRef, useState } from 'react'
import {
  type SheetControlRef,
  SheetTabPanel,
  ToolbarSheet,
} from '#app/features/reader/chrome/toolbar-sheet.tsx'
import type { TrueSheetHandle } from '#app/ui/sheets/true-sheet.tsx'
import { Bookmarks, Highlights } from './mark-lists.tsx'
import { TableOfContents, TrackLisk } from './table-of-contents.tsx'

export function NavigationItem({
  mode,
  controlRef,
}: {
  mode: 'text' | 'audio'
  controlRef?: SheetControlRef
}) {
  const sheet = useRef<TrueSheetHandle>(null)
  const [selectedIndex, setSelectedIndex] = useState(0)
  const Contents = mode === 'text' ? TableOfContents : TrackLisk
  return (
    <ToolbarSheet
      sheet={sheet}
      controlRef={controlRef}
      label={mode === 'text' ? 'Table of contents' : 'Track list'}
      icon="list.bullet"
    >
      <SheetTabPanel
        accessibilityLabel="Navigation sections"
        selectedIndex={selectedIndex}
        onChange={setSelectedIndex}
        tabs={[
          { label: 'Contents', content: <Contents onClose={() => void sheet.current?.dismiss()} /> },
          { label: 'Bookmarks', content: <Bookmarks /> },
          { label: 'Highlights', content: <Highlights /> },
        ]}
      />
    </ToolbarSheet>
  )
}
