import { useLinkedHardcoverAccount } from '#app/features/reading-accounts/endpoints.ts'
import { getProgressFromHardcover, sendProgressNow } from '#app/features/reading-accounts/progress.ts'
import { trackingOf, updateTracking } from '#app/features/reading-accounts/tracking-preference.ts'
import { SwitchRow } from '#app/features/settings/rows.tsx'
import { shouldSendProgress } from '#app/services/hardcover/rules.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import { useGetBookPreferencesQuery } from '#app/store/preference-endpoints.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'

const NEVER_READ_BACK = "Hardcover's place is never read back on its own."

/** The book's own Hardcover controls. Shows nothing without a linked account, or for a book that isn't tracked. */
export function BookProgressSyncSection({ bookUuid }: { bookUuid: string }) {
  const dispatch = useAppDispatch()
  const account = useLinkedHardcoverAccount()
  const { currentData: preferences } = useGetBookPreferencesQuery({ uuid: bookUuid })
  const { dontTrack, sendProgress: ownChoice } = trackingOf(preferences)
  if (!account || !preferences || dontTrack) return null

  const choose = (sendProgress: boolean) => updateTracking(dispatch, bookUuid, { sendProgress })
  const footer =
    ownChoice === null
      ? 'Sending follows Settings › Servers & Sources › Hardcover until you change it here.'
      : 'Set for this book.'
  return (
    <ListSection header="Progress Sync" footer={`${footer} ${NEVER_READ_BACK}`}>
      <SwitchRow
        title="Send progress to Hardcover"
        subtitle="At the end of each session"
        icon="arrow.up.circle"
        value={shouldSendProgress(account.options.progressSync, ownChoice)}
        onValueChange={choose}
      />
      <ListRow
        title="Send Progress Now"
        icon="icloud.and.arrow.up"
        chevron={false}
        onPress={() => void sendProgressNow(bookUuid, dispatch)}
      />
      <ListRow
        title="Get Progress from Hardcover…"
        icon="arrow.down.circle"
        chevron={false}
        onPress={() => void getProgressFromHardcover(bookUuid, dispatch)}
      />
    </ListSection>
  )
}
