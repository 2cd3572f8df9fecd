import { useFocusEffect } from 'expo-router'
import { useCallback, useState } from 'react'
import { Pressable, View } from 'react-native'
import { logger } from '#app/core/logging/logger.ts'
import { SwitchRow } from '#app/features/settings/rows.tsx'
import { useSettings } from '#app/features/settings/use-settings.ts'
import { onAppState } from '#app/platform/app-state.ts'
import { TimePicker } from '#app/platform/display/time-picker.tsx'
import { IN_BROWSER } from '#app/platform/system.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { MenuOptions } from '#app/ui/menus/choice-menu.tsx'
import { DropdownMenu } from '#app/ui/menus/dropdown-menu.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { FORMAT_OPTIONS, notificationFormatLabel, parseNotificationFormat } from './follow-formats.ts'
import { listNotificationSubscriptions, removeSubscriptionByUuid, setSubscriptionFormat } from './follows.ts'
import { getNotificationPermissions, hasNotificationPermission } from './local-notifications.ts'
import { type NotificationKind, openAppSettings, requestNotificationOptIn } from './opt-in.ts'
import { type Reminders, reminderTimeLabel } from './reminders.ts'

/** A closed page can't show a notification. */
const WHILE_OPEN = IN_BROWSER ? ', while the app is open' : ''

type Follow = Awaited<ReturnType<typeof listNotificationSubscriptions>>[number]

const DAY_NAMES = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday']
const logFailure = (error: unknown) =>
  logger.error('[notifications] follows could not be read or changed', error)

export function NotificationsSettings() {
  const { preferences, latest, update } = useSettings()
  const { notifications } = preferences
  const { reminders } = notifications
  // True at first, so that the warning doesn't flash
  const [allowed, setAllowed] = useState(true)
  useFocusEffect(
    useCallback(() => {
      const read = () => void hasNotificationPermission().then(setAllowed)
      read()
      return onAppState(read)
    }, []),
  )

  const save = (change: Partial<typeof notifications>) =>
    update({ name: 'notifications', value: { ...latest().notifications, ...change } })
  const saveReminders = (change: Partial<Reminders>) =>
    save({ reminders: { ...latest().notifications.reminders, ...change } })
  async function optIn(wanted?: NotificationKind) {
    const granted = await requestNotificationOptIn(wanted)
    setAllowed(granted)
    return granted
  }
  // A switch flips back when its handler resolves to false
  async function switchAnyNewBook(anyNewBook: boolean) {
    return (!anyNewBook || (await optIn())) && save({ anyNewBook })
  }
  async function switchReminders(enabled: boolean) {
    return (!enabled || (await optIn('reading reminders'))) && saveReminders({ enabled })
  }

  return (
    <SettingsScreen>
      {!allowed && (
        <ListSection
          footer={`Turn on notifications for Lectern Voduro in ${IN_BROWSER ? 'your browser' : 'the Settings app'} to receive alerts and reminders.`}
        >
          <ListRow
            title="Notifications are turned off"
            subtitle={IN_BROWSER ? 'Press to allow notifications' : 'Open Settings to allow notifications'}
            icon="bell.slash"
            allowMultilineSubtitle
            onPress={() =>
              void getNotificationPermissions().then(({ canAskAgain }) =>
                canAskAgain ? optIn() : openAppSettings(),
              )
            }
          />
        </ListSection>
      )}
      <ListSection
        header="New books"
        footer={`Delivered ${IN_BROWSER ? 'while the app is open' : 'in the background when possible'}. New books always appear the next time you open the app.`}
      >
        <SwitchRow
          title="Any new book"
          icon="books.vertical"
          value={notifications.anyNewBook}
          onValueChange={switchAnyNewBook}
        />
      </ListSection>
      <FollowingSection />
      <ListSection
        header="Reading reminders"
        footer={
          reminders.enabled
            ? `Reminding you at ${reminderTimeLabel(reminders)} on the selected days${WHILE_OPEN}.`
            : 'Get a gentle nudge to pick up your book.'
        }
      >
        <SwitchRow
          title="Daily reading reminder"
          icon="clock"
          value={reminders.enabled}
          onValueChange={switchReminders}
        />
        {reminders.enabled && (
          <ListRow
            title="Time"
            icon="clock.badge"
            trailing={
              <TimePicker
                compact
                label="Reminder time"
                value={new Date(2000, 0, 1, reminders.hour, reminders.minute)}
                onChange={(time) => void saveReminders({ hour: time.getHours(), minute: time.getMinutes() })}
              />
            }
          />
        )}
        {reminders.enabled && (
          <DayToggles
            weekdays={reminders.weekdays}
            onChange={(weekdays) => void saveReminders({ weekdays })}
          />
        )}
      </ListSection>
    </SettingsScreen>
  )
}

const DayToggles = ({
  weekdays,
  onChange,
}: {
  weekdays: number[]
  onChange: (weekdays: number[]) => void
}) => (
  <View className="flex-row justify-between px-4 py-3">
    {DAY_NAMES.map((name, index) => {
      const weekday = index + 1
      const on = weekdays.includes(weekday)
      return (
        <Pressable
          key={name}
          role="button"
          aria-pressed={on}
          accessibilityLabel={name}
          onPress={() =>
            onChange(
              on
                ? weekdays.filter((other) => other !== weekday)
                : [...weekdays, weekday].toSorted((a, b) => a - b),
            )
          }
          className={cn(
            'size-10 items-center justify-center rounded-full active:opacity-70',
            on ? 'bg-primary' : 'bg-foreground/8',
          )}
        >
          <Text className={cn('font-semibold', on && 'text-primary-foreground')}>{name[0]}</Text>
        </Pressable>
      )
    })}
  </View>
)

function FollowingSection() {
  const [follows, setFollows] = useState<Follow[]>()
  const reload = useCallback(() => void listNotificationSubscriptions().then(setFollows, logFailure), [])
  useFocusEffect(reload)
  return (
    <ListSection
      header="Following"
      footer={
        follows?.length
          ? 'Tap a follow to narrow it to one format, such as audiobooks by one author or ebooks on one server.'
          : 'Follow an author or a server to get notified about their new books. Turn it on from the author or server screen.'
      }
    >
      {follows?.length === 0 && (
        <ListRow
          title="Not following anything yet"
          subtitle="Follow authors or servers to see them here"
          icon="person.badge.plus"
        />
      )}
      {follows?.map((follow) => (
        <FollowRow key={follow.uuid} follow={follow} onChanged={reload} />
      ))}
    </ListSection>
  )
}

function FollowRow({ follow, onChanged }: { follow: Follow; onChanged: () => void }) {
  const current = parseNotificationFormat(follow.format)
  const isAuthor = follow.scope === 'author'
  const details = [isAuthor ? 'Author' : 'Server', notificationFormatLabel(current)]
  return (
    <DropdownMenu.Root __unsafeIosProps={{ accessibilityLabel: [follow.label, ...details].join(', ') }}>
      <DropdownMenu.Trigger>
        <ListRow
          title={follow.label}
          subtitle={details.join(' · ')}
          icon={isAuthor ? 'person.fill' : 'server.rack'}
          chevron
        />
      </DropdownMenu.Trigger>
      <DropdownMenu.Content>
        <DropdownMenu.Group>
          <DropdownMenu.Label>Notify Me About</DropdownMenu.Label>
          <MenuOptions
            options={FORMAT_OPTIONS}
            selected={current}
            onSelect={(format) => setSubscriptionFormat(follow.uuid, format).then(onChanged, logFailure)}
          />
        </DropdownMenu.Group>
        <DropdownMenu.Item
          destructive
          onSelect={() => void removeSubscriptionByUuid(follow.uuid).then(onChanged, logFailure)}
        >
          <DropdownMenu.ItemTitle>Stop Following</DropdownMenu.ItemTitle>
        </DropdownMenu.Item>
      </DropdownMenu.Content>
    </DropdownMenu.Root>
  )
}
