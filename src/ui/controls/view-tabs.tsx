import { View } from 'react-native'
import { IS_ANDROID } from '#app/platform/system.ts'
import { MaterialTabs } from './material-tabs.tsx'
import { NativeSegmentedControl } from './segmented-control.tsx'

/** Switches between the views of a page or a sheet. */
export const ViewTabs = ({
  labels,
  selectedIndex,
  onChange,
  accessibilityLabel,
  accessibilityHint,
  className,
}: {
  labels: readonly string[]
  selectedIndex: number
  onChange: (index: number) => void
  accessibilityLabel?: string
  accessibilityHint?: string
  /** Space around the tabs. Android's reach from edge to edge. */
  className?: string
}) =>
  IS_ANDROID ? (
    <MaterialTabs
      labels={labels}
      selectedIndex={selectedIndex}
      onChange={onChange}
      accessibilityLabel={accessibilityLabel}
    />
  ) : (
    <View className={className}>
      <NativeSegmentedControl
        fill
        value={selectedIndex}
        options={labels.map((label, value) => ({ label, value }))}
        onChange={onChange}
        accessibilityLabel={accessibilityLabel}
        accessibilityHint={accessibilityHint}
      />
    </View>
  )
