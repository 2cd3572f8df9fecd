import { isPlainObject } from 'es-toolkit/predicate'
import { logger } from '#app/core/logging/logger.ts'
import { useListReadingAccountsQuery } from '#app/features/reading-accounts/endpoints.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import {
  useGetBookPreferencesQuery,
  useUpdateBookPreferenceMutation,
} from '#app/store/preference-endpoints.ts'
import { prepareNoticeToast } from '#app/store/undo-toast.ts'
import { AccentSwitch } from '#app/ui/controls/switch.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'

const NEVER_READ_BACK = "Hardcover's place is never read back on its own."

/** The book's own Hardcover controls. Shows nothing without a linked account, or for a book that isn't tracked. */
export function BookProgressSyncSection({
  bookUuid,
  onSendProgress,
  onGetProgress,
}: {
  bookUuid: string
  onSendProgress: () => Promise<unknown>
  onGetProgress: () => void
}) {
  const dispatch = useAppDispatch()
  const { data: accounts } = useListReadingAccountsQuery()
  const { currentData: preferences } = useGetBookPreferencesQuery({ uuid: bookUuid })
  const [updatePreference] = useUpdateBookPreferenceMutation()
  const account = accounts?.find(({ provider, state }) => provider === 'hardcover' && state === 'linked')
  const stored = preferences?.['tracking']
  const tracking: Record<string, unknown> = isPlainObject(stored) ? stored : {}
  if (!account || !preferences || tracking['dontTrack'] === true) return null

  const ownChoice = tracking['sendProgress']
  const choose = (sendProgress: boolean) =>
    updatePreference({ bookUuid, name: 'tracking', value: { ...tracking, sendProgress } })
  const sendNow = () =>
    onSendProgress().then(
      () => dispatch(prepareNoticeToast('Sending your progress to Hardcover')),
      (error: unknown) => logger.warn('[book] sending progress failed', error),
    )
  const footer =
    ownChoice === undefined
      ? 'Sending follows Settings > Hardcover until you change it here.'
      : 'Set for this book.'
  return (
    <ListSection header="Progress Sync" footer={`${footer} ${NEVER_READ_BACK}`}>
      <ListRow
        title="Send progress to Hardcover"
        subtitle="At the end of each session"
        icon="arrow.up.circle"
        trailing={
          <AccentSwitch
            accessibilityLabel="Send progress to Hardcover"
            value={ownChoice ?? account.options.progressSync}
            onValueChange={choose}
          />
        }
      />
      <ListRow
        title="Send Progress Now"
        icon="icloud.and.arrow.up"
        chevron={false}
        onPress={() => void sendNow()}
      />
      <ListRow
        title="Get Progress from Hardcover…"
        icon="arrow.down.circle"
        chevron={false}
        onPress={onGetProgress}
      />
    </ListSection>
  )
}
