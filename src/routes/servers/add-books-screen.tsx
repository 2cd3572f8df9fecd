import { useImportFromDevice } from '#app/features/import/use-import-from-device.ts'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { useListServersQuery } from '#app/features/sources/server-endpoints.ts'
import { CAN_PICK_FOLDERS } from '#app/platform/system.ts'
import { curiosOffered } from '#app/services/stores/curios-gate.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'
import { ShortSheetTitle } from '#app/ui/sheets/short-sheet-title.tsx'

const OPDS_BLUE = '#3b82f6'

type Server = { uuid: string; provider: string; enabled: string; name: string | null; baseUrl: string }

const hostOf = (url: string): string => URL.parse(url)?.hostname || url

const listAddBookCatalogs = (servers: readonly Server[] = []) =>
  servers
    .filter(({ provider, enabled }) => provider === 'opds_manual' && enabled === 'true')
    .map(({ uuid, name, baseUrl }) => ({
      uuid,
      title: name?.trim() || hostOf(baseUrl),
      subtitle: hostOf(baseUrl),
    }))
    .toSorted((a, b) => a.title.localeCompare(b.title, undefined, { sensitivity: 'base' }))

export function AddBooksScreen() {
  const { router, tabPush } = useTabRouter()
  const { importFile, importFolder } = useImportFromDevice()
  const catalogs = listAddBookCatalogs(useListServersQuery().data)
  const close = () => router.back()
  /** The target replaces the sheet rather than opening inside it. */
  const closeThen = (next: () => void) => () => {
    close()
    next()
  }
  return (
    <SettingsScreen includeBottomSpacer={false}>
      <ShortSheetTitle
        title="Add Books"
        headerOptions={{
          unstable_headerRightItems: () => [{ type: 'button', label: 'Done', onPress: close }],
        }}
        onClose={close}
      />
      {catalogs.length > 0 && (
        <ListSection header="Browse a Catalog">
          {catalogs.map(({ uuid, ...texts }) => (
            <ListRow
              key={uuid}
              {...texts}
              icon="books.vertical"
              iconColor={OPDS_BLUE}
              chevron
              onPress={closeThen(() => tabPush(`opds-catalog/${uuid}`))}
            />
          ))}
        </ListSection>
      )}
      <ListSection header="From this Device">
        <ListRow
          title="Import a File"
          subtitle="EPUB, M4B, M4A or MP3"
          icon="doc.text"
          chevron={false}
          onPress={() => void importFile().then((started) => started && close())}
        />
        {CAN_PICK_FOLDERS && (
          <ListRow
            title="Import a Multi-File Audiobook"
            subtitle="A folder of audio files"
            icon="folder"
            chevron={false}
            onPress={closeThen(importFolder)}
          />
        )}
      </ListSection>
      {curiosOffered() && (
        <ListSection header="Your Bookstores">
          <ListRow
            title="Curios"
            subtitle="Add the books you own on Curios"
            icon="storefront"
            chevron
            onPress={closeThen(() => router.push('/curios'))}
          />
        </ListSection>
      )}
      <ListSection>
        <ListRow
          title="Connect a Book Source"
          icon="plus"
          chevron
          onPress={closeThen(() => tabPush('servers'))}
        />
      </ListSection>
    </SettingsScreen>
  )
}
