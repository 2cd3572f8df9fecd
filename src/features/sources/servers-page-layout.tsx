import type { ReactNode } from 'react'
import { SyncRefreshControl } from '#app/ui/lists/refresh.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'

/** The scrolling frame of the pages about servers. With `onRefresh` it can be pulled to refresh. */
export const ServersPageLayout = ({
  children,
  refreshing = false,
  onRefresh,
}: {
  children: ReactNode
  refreshing?: boolean
  onRefresh?: () => unknown
}) => (
  <SettingsScreen
    keyboardShouldPersistTaps="handled"
    automaticallyAdjustKeyboardInsets
    refreshControl={
      onRefresh && <SyncRefreshControl refreshing={refreshing} onRefresh={() => void onRefresh()} />
    }
  >
    {children}
  </SettingsScreen>
)
