import { useFocusEffect } from 'expo-router'
import { useCallback, useState } from 'react'
import {
  FORMAT_OPTIONS,
  type NotificationFormat,
  notificationFormatLabel,
} from '#app/features/notifications/follow-formats.ts'
import {
  getServerSubscriptionFormat,
  subscribeToServer,
  unsubscribeFromServer,
} from '#app/features/notifications/follows.ts'
import { requestNotificationOptIn } from '#app/features/notifications/opt-in.ts'
import { SwitchRow } from '#app/features/settings/rows.tsx'
import { Icon } from '#app/ui/icons/icon.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { ChoiceMenu } from '#app/ui/menus/choice-menu.tsx'

export function ServerNotifySection({
  serverUuid,
  serverLabel,
}: {
  serverUuid: string
  serverLabel: string
}) {
  // Undefined means not subscribed, null means any format
  const [format, setFormat] = useState<NotificationFormat | undefined>()
  useFocusEffect(
    useCallback(() => void getServerSubscriptionFormat(serverUuid).then(setFormat), [serverUuid]),
  )

  async function subscribe(wanted: NotificationFormat): Promise<boolean> {
    if (!(await requestNotificationOptIn())) return false
    await subscribeToServer(serverUuid, serverLabel, wanted)
    setFormat(wanted)
    return true
  }
  async function unsubscribe() {
    await unsubscribeFromServer(serverUuid)
    setFormat(undefined)
  }

  return (
    <ListSection header="Notifications">
      <SwitchRow
        title="Notify me about new books"
        subtitle="Get a notification when a new book is added to this server"
        value={format !== undefined}
        onValueChange={(on) => (on ? subscribe(null) : unsubscribe())}
      />
      {format !== undefined && (
        <ChoiceMenu options={FORMAT_OPTIONS} selected={format} onSelect={subscribe}>
          <ListRow
            title="Formats"
            subtitle={notificationFormatLabel(format)}
            accessibilityLabel={`Formats, ${notificationFormatLabel(format)}`}
            trailing={<Icon name="chevron.right" className="text-muted-foreground" />}
          />
        </ChoiceMenu>
      )}
    </ListSection>
  )
}
