import { Fragment, type ReactNode, type Ref, type RefObject } from 'react'
import { View } from 'react-native'
import { useHapticsSetting } from '#app/ui/controls/haptics.ts'
import { IconButton } from '#app/ui/controls/icon-button.tsx'
import { ViewTabs } from '#app/ui/controls/view-tabs.tsx'
import {
  type SheetHandle,
  TrueSheet,
  type TrueSheetHandle,
  useSheetSurfaceProps,
  useToolbarSheetHandle,
} from '#app/ui/sheets/true-sheet.tsx'

export type SheetControlRef = Ref<Pick<SheetHandle, 'present'>>
export type SheetTab = { label: string; content: ReactNode }

const ToolbarHintLabel = ({ children }: { children: ReactNode }) => (
  <View className="items-center">{children}</View>
)

/** A sheet of the reader. It brings its own button unless a toolbar opens it through `controlRef`. */
export function ToolbarSheet({
  sheet,
  controlRef,
  label,
  icon,
  dimmed,
  children,
}: {
  sheet: RefObject<TrueSheetHandle | null>
  controlRef?: SheetControlRef
  label: string
  icon: string
  dimmed?: boolean
  children: ReactNode
}) {
  useToolbarSheetHandle(controlRef, sheet)
  const surface = useSheetSurfaceProps()
  const { selectionAsync } = useHapticsSetting()
  const present = () => {
    void selectionAsync()
    sheet.current?.present()
  }
  return (
    <>
      {!controlRef && (
        <ToolbarHintLabel>
          <IconButton icon={icon} iconSize={24} accessibilityLabel={label} onPress={present} />
        </ToolbarHintLabel>
      )}
      <TrueSheet ref={sheet} label={label} detents={[0.6, 1]} dimmed={dimmed} grabber scrollable {...surface}>
        {children}
      </TrueSheet>
    </>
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
