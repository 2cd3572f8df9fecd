import type { ReactNode } from 'react'
import { runSerialsCheck } from '#app/features/serials/check.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import { usePullRefresh } from '#app/ui/lists/pull-refresh.ts'
import { SyncRefreshControl } from '#app/ui/lists/refresh.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'

export const UNREAD_ICON = { icon: 'circle.fill', iconColor: '#0a84ff' }

/** A page that checks every serial when it is pulled down. */
export function SerialsPage({ children }: { children: ReactNode }) {
  const dispatch = useAppDispatch()
  const pull = usePullRefresh(() => runSerialsCheck('manual', dispatch))
  return <SettingsScreen refreshControl={<SyncRefreshControl {...pull} />}>{children}</SettingsScreen>
}
