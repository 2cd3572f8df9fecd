import { useCreateListMutation, useListListsQuery } from '#app/features/library/list-endpoints.ts'
import {
  useLinkedHardcoverAccount,
  useUpdateReadingAccountOptionsMutation,
} from '#app/features/reading-accounts/endpoints.ts'
import {
  listMappingsForList,
  MAPPED_LIST_NAMES,
  roleForList,
} from '#app/features/reading-accounts/mapped-lists.ts'
import { LIST_ROLES, type ListRole, type ReadingAccount } from '#app/features/reading-accounts/queries.ts'
import { SHELF_TITLES } from '#app/features/reading-accounts/synced-lists.ts'
import { SwitchRow } from '#app/features/settings/rows.tsx'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { ChoiceMenu, MenuOptions } from '#app/ui/menus/choice-menu.tsx'
import { DropdownMenu } from '#app/ui/menus/dropdown-menu.tsx'
import { SettingsDescription, SettingsSection } from '#app/ui/settings/sections.tsx'

type AccountProps = { account: ReadingAccount }

function ShelfRow({ account, shelf }: AccountProps & { shelf: ListRole }) {
  const { data: lists = [] } = useListListsQuery()
  const [createList] = useCreateListMutation()
  const [updateOptions] = useUpdateReadingAccountOptionsMutation()
  const { listMappings } = account.options
  const title = MAPPED_LIST_NAMES[shelf]
  const mapped = listMappings[shelf]
  const mapTo = (listUuid: string | null) =>
    updateOptions({ uuid: account.uuid, patch: { listMappings: { ...listMappings, [shelf]: listUuid } } })

  async function mapToNewList() {
    const name = lists.some((list) => list.name === title) ? `${title} (Hardcover)` : title
    const { data: listUuid } = await createList({ name })
    await (listUuid ? mapTo(listUuid) : showAlert("Couldn't create the list", 'Try again.'))
  }

  return (
    <DropdownMenu.Root>
      <DropdownMenu.Trigger>
        <ListRow
          title={title}
          subtitle={lists.find(({ uuid }) => uuid === mapped)?.name ?? 'Not mapped'}
          icon="list.bullet"
          chevron={false}
        />
      </DropdownMenu.Trigger>
      <DropdownMenu.Content>
        <MenuOptions
          options={[{ uuid: null, name: 'Not mapped' }, ...lists].map(({ uuid, name }) => ({
            value: uuid,
            label: name,
          }))}
          selected={mapped}
          onSelect={mapTo}
        />
        <DropdownMenu.Item onSelect={() => void mapToNewList()}>
          <DropdownMenu.ItemTitle>{`New List “${title}”`}</DropdownMenu.ItemTitle>
          <DropdownMenu.ItemIcon ios={{ name: 'plus' }} />
        </DropdownMenu.Item>
      </DropdownMenu.Content>
    </DropdownMenu.Root>
  )
}

/** Shown on the account's page: which list is synced with each shelf. */
export function ShelfListsSection({ account }: AccountProps) {
  const [updateOptions] = useUpdateReadingAccountOptionsMutation()
  const { listSync } = account.options
  const footer = listSync
    ? "Adding a book to a mapped list sends that state to Hardcover. Removing a book changes the local list only; remote deletion is temporarily paused to protect reading history. A list's own settings show the same link."
    : "Your lists stay on this device. Nothing is sent to Hardcover when a book joins or leaves a list, and books' Lists menus show only your own lists."
  return (
    <ListSection header="Hardcover states as lists" footer={footer}>
      <SwitchRow
        title="Sync Lists"
        subtitle="Want to Read, Paused and Did Not Finish"
        icon="list.bullet.rectangle"
        value={listSync}
        onValueChange={(on) =>
          updateOptions({ uuid: account.uuid, patch: { listSync: on, listSetupDone: true } })
        }
      />
      {listSync && LIST_ROLES.map((role) => <ShelfRow key={role} account={account} shelf={role} />)}
    </ListSection>
  )
}

const ROLE_CHOICES = [
  { value: null, label: 'Not Linked' },
  ...LIST_ROLES.map((role) => ({ value: role, label: SHELF_TITLES[role] })),
]

/** Shown on a list's settings page: with which shelf the list is synced. */
export function ListHardcoverSection({ listUuid }: { listUuid: string }) {
  const account = useLinkedHardcoverAccount()
  const [updateOptions] = useUpdateReadingAccountOptionsMutation()
  if (!account) return null
  const { uuid, options } = account
  if (!options.listSync)
    return (
      <SettingsSection label="Hardcover" className="mb-6">
        <SettingsDescription className="mx-4">
          Lists don’t sync with Hardcover. Turn on Sync Lists in Settings › Servers & Sources › Hardcover to
          link this list.
        </SettingsDescription>
      </SettingsSection>
    )
  const role = roleForList(options, listUuid)
  const choose = (chosen: ListRole | null) =>
    updateOptions({
      uuid,
      patch: { listMappings: listMappingsForList(options.listMappings, listUuid, chosen) },
    })
  const footer = role
    ? 'Adding a book sets that state on Hardcover. Removing a book changes this list only; remote deletion is temporarily paused to protect reading history.'
    : 'Link this list to a Hardcover state to keep the two in step.'
  return (
    <ListSection header="Hardcover" footer={footer}>
      <ChoiceMenu options={ROLE_CHOICES} selected={role} onSelect={choose}>
        <ListRow
          title="Hardcover State"
          subtitle={role ? SHELF_TITLES[role] : 'Not linked'}
          icon="books.vertical"
          chevron={false}
        />
      </ChoiceMenu>
    </ListSection>
  )
}
