import { useListReadingAccountsQuery } from '#app/features/reading-accounts/endpoints.ts'
import { accountHolder } from '#app/features/reading-accounts/texts.ts'
import { LinkRow } from '#app/features/settings/rows.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'
import { useReadingSignIn } from './use-sign-in.ts'

const CONNECT_FOOTER =
  "Signs in on the provider's own site. Lectern Voduro never sees your password. The books that you start or finish from then on are added to your account, unless you turn that off in a book's menu."

export function ReadingAccountsSection() {
  const { data: accounts = [], isLoading } = useListReadingAccountsQuery()
  const { signIn, isSigningIn } = useReadingSignIn('Could not connect')
  if (isLoading) return null
  return (
    <ListSection header="Reading Progress" footer={accounts.length ? undefined : CONNECT_FOOTER}>
      {accounts.map((account) => (
        <LinkRow
          key={account.uuid}
          href={`settings/reading-accounts/${account.uuid}`}
          title="Hardcover"
          subtitle={accountHolder(account) + (account.state === 'linked' ? '' : ', sign in again')}
          icon={
            account.state === 'linked' ? 'person.crop.circle.badge.checkmark' : 'exclamationmark.triangle'
          }
        />
      ))}
      {!accounts.length && (
        <ListRow
          icon="link"
          title={isSigningIn ? 'Connecting to Hardcover…' : 'Connect Hardcover'}
          disabled={isSigningIn}
          onPress={() => void signIn()}
        />
      )}
    </ListSection>
  )
}

export const ReadingAccountsSettings = () => (
  <SettingsScreen androidLargeTitle="Reading Accounts">
    <ReadingAccountsSection />
  </SettingsScreen>
)
