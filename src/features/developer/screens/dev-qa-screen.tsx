import { DEV_FEATURES_ENABLED, LECTERN_LABS_ENABLED } from '#app/core/build-flags.ts'
import { LinkRow } from '#app/features/settings/rows.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { PageMessage } from '#app/ui/messages/page-message.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'

const notice = 'These pages are in dev and QA builds only.'

export const DevQaSettings = () =>
  LECTERN_LABS_ENABLED || DEV_FEATURES_ENABLED ? (
    <SettingsScreen>
      <ListSection footer={notice}>
        {LECTERN_LABS_ENABLED && <LinkRow title="Lectern Labs" icon="flask" href="settings/lectern-labs" />}
        {DEV_FEATURES_ENABLED && <LinkRow title="Developer" icon="hammer" href="settings/developer" />}
      </ListSection>
    </SettingsScreen>
  ) : (
    <PageMessage title={notice} />
  )
