import { Fragment, type ReactNode, type Ref, type RefObject, useImperativeHandle } from 'react'
import { View } from 'react-native'
import { ViewTabs } from '#app/ui/controls/view-tabs.tsx'
import {
  type SheetHandle,
  TrueSheet,
  type TrueSheetHandle,
  useSheetSurfaceProps,
} from '#app/ui/sheets/true-sheet.tsx'

export type SheetControlRef = Ref<Pick<SheetHandle, 'present'>>
export type SheetTab = { label: string; content: ReactNode }

/** A sheet of the reader, which a toolbar opens through `controlRef`. */
export function ToolbarSheet({
  sheet,
  controlRef,
  label,
  dimmed,
  children,
}: {
  sheet: RefObject<TrueSheetHandle | null>
  controlRef: SheetControlRef
  label: string
  dimmed?: boolean
  children: ReactNode
}) {
  useImperativeHandle(controlRef, () => ({ present: () => sheet.current?.present() }), [sheet])
  const surface = useSheetSurfaceProps()
  return (
    <TrueSheet ref={sheet} label={label} detents={[0.6, 1]} dimmed={dimmed} grabber scrollable {...surface}>
      {children}
    </TrueSheet>
  )
}

export function SheetTabPanel({
  tabs,
  selectedIndex,
  onChange,
  accessibilityLabel,
}: {
  tabs: readonly SheetTab[]
  selectedIndex: number
  onChange: (index: number) => void
  accessibilityLabel?: string
}) {
  const shown = Math.max(0, Math.min(selectedIndex, tabs.length - 1))
  return (
    <View className="min-h-0 flex-1">
      <ViewTabs
        labels={tabs.map(({ label }) => label)}
        selectedIndex={shown}
        onChange={onChange}
        accessibilityLabel={accessibilityLabel}
        accessibilityHint={accessibilityLabel && 'Switch between sections'}
        className="px-6 py-3"
      />
      <Fragment key={shown}>{tabs[shown]?.content}</Fragment>
    </View>
  )
}
