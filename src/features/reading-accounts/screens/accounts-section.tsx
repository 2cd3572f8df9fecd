import { useListReadingAccountsQuery } from '#app/features/reading-accounts/endpoints.ts'
import { accountHolder } from '#app/features/reading-accounts/texts.ts'
import { LinkRow } from '#app/features/settings/rows.tsx'
import { getReadingProvider, READING_PROVIDERS } from '#app/services/hardcover/reading-provider.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'
import { useReadingSignIn } from './use-sign-in.ts'

const CONNECT_FOOTER =
  "Signs in on the provider's own site. Lectern Voduro never sees your password. The books that you start or finish from then on are added to your account, unless you turn that off from the Hardcover card on a book's page."

export function ReadingAccountsSection() {
  const { data: accounts = [], isLoading } = useListReadingAccountsQuery()
  const { signIn, signingInTo } = useReadingSignIn('Could not connect')
  if (isLoading) return null
  const unconnected = READING_PROVIDERS.filter(({ id }) => !accounts.some(({ provider }) => provider === id))
  return (
    <ListSection header="Reading Progress" footer={unconnected.length ? CONNECT_FOOTER : undefined}>
      {accounts.map((account) => (
        <LinkRow
          key={account.uuid}
          href={`settings/reading-accounts/${account.uuid}`}
          title={getReadingProvider(account.provider)?.name ?? account.provider}
          subtitle={accountHolder(account) + (account.state === 'linked' ? '' : ', sign in again')}
          icon={
            account.state === 'linked' ? 'person.crop.circle.badge.checkmark' : 'exclamationmark.triangle'
          }
        />
      ))}
      {unconnected.map(({ id, name }) => (
        <ListRow
          key={id}
          icon="link"
          title={signingInTo === id ? `Connecting to ${name}…` : `Connect ${name}`}
          disabled={!!signingInTo}
          onPress={() => void signIn(id)}
        />
      ))}
    </ListSection>
  )
}

export const ReadingAccountsSettings = () => (
  <SettingsScreen androidLargeTitle="Reading Accounts">
    <ReadingAccountsSection />
  </SettingsScreen>
)
