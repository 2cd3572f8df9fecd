import { useRef, useState } from 'react'
import {
  type SheetControlRef,
  SheetTabPanel,
  ToolbarSheet,
} from '#app/features/reader/chrome/toolbar-sheet.tsx'
import type { TrueSheetHandle } from '#app/ui/sheets/true-sheet.tsx'
import { Bookmarks, Highlights } from './mark-lists.tsx'
import { TableOfContents } from './table-of-contents.tsx'

export function NavigationItem({ controlRef }: { controlRef: SheetControlRef }) {
  const sheet = useRef<TrueSheetHandle>(null)
  const [selectedIndex, setSelectedIndex] = useState(0)
  return (
    <ToolbarSheet sheet={sheet} controlRef={controlRef} label="Table of contents">
      <SheetTabPanel
        accessibilityLabel="Navigation sections"
        selectedIndex={selectedIndex}
        onChange={setSelectedIndex}
        tabs={[
          { label: 'Contents', content: <TableOfContents onClose={() => void sheet.current?.dismiss()} /> },
          { label: 'Bookmarks', content: <Bookmarks /> },
          { label: 'Highlights', content: <Highlights /> },
        ]}
      />
    </ToolbarSheet>
  )
}
