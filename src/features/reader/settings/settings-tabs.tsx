import {
  BOOK_PREFERENCE_GROUP_KEYS,
  type BookPreferenceGroup,
} from '#app/core/preferences/book-preference-groups.ts'
import { defaultPreferences } from '#app/core/preferences/default-preferences.ts'
import {
  READING_DIRECTION_LABELS,
  libraryKeyFor,
  libraryReadsRightToLeft,
  manifestIsFixedLayout,
  parseBookReadingDirection,
} from '#app/core/preferences/reading-direction.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { PlaybackControls } from '#app/features/player/playback-controls.tsx'
import { useVoduroBook } from '#app/features/reader/book-context.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import {
  useRestoreBookPreferenceGroupMutation,
  useRevertBookPreferenceGroupMutation,
  useSetBookPreferenceGroupAsDefaultsMutation,
  useUpdateBookPreferenceMutation,
} from '#app/store/preference-endpoints.ts'
import { prepareUndoToast } from '#app/store/undo-toast.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { ColorPickerDialog } from '#app/ui/controls/color-picker.tsx'
import { useDisplayFeatures } from '#app/ui/layout/display-features.ts'
import { SettingsRow, SettingsSwitchRow } from '#app/ui/settings/rows.tsx'
import { SettingsControlRow, SettingsDivider, SettingsSection } from '#app/ui/settings/sections.tsx'
import { MenuChoiceRow } from './choice-row.tsx'
import { pageThemeField } from './page-themes.ts'
import {
  useGlobalReadingSettings,
  usePageThemeControls,
  useReadingPreferences,
} from './reading-preferences.ts'
import { SettingsActionText, SheetActionGroup, SheetCard, SheetCardFootnote } from './sheet-rows.tsx'
import { PageCurlSwitchRow, PreferenceSwitchRow, VolumeKeysSwitchRow } from './switch-rows.tsx'
import { TwoPageSpreadRow, TypographyControls } from './typography-controls.tsx'

const GROUP_LABELS = { text: 'Text', audio: 'Audio' }

export type Closable = { onRequestClose: () => Promise<void> }

function GroupDefaultsActions({
  bookUuid,
  group,
  onRequestClose,
}: Closable & { bookUuid: string; group: BookPreferenceGroup }) {
  const dispatch = useAppDispatch()
  const { own } = useReadingPreferences(bookUuid)
  const [makeDefaults] = useSetBookPreferenceGroupAsDefaultsMutation()
  const [revert] = useRevertBookPreferenceGroupMutation()
  const [restore] = useRestoreBookPreferenceGroupMutation()
  const overrides = BOOK_PREFERENCE_GROUP_KEYS[group].some(
    (name) => Object.keys(own?.[name] ?? {}).length > 0,
  )
  const label = GROUP_LABELS[group]
  const run = async (change: typeof revert, message: string) => {
    const { data: snapshot } = await change({ bookUuid, group })
    if (!snapshot) return
    // The toast's Undo can't be reached while the sheet is open
    await onRequestClose()
    dispatch(prepareUndoToast(message, () => restore({ bookUuid, group, snapshot }).unwrap()))
  }
  const action = (title: string, change: typeof revert, message: string) => (
    <SettingsRow density="compact" className="py-0">
      <Button
        variant="ghost"
        size="flex"
        className="w-full"
        disabled={!overrides}
        onPress={() => void run(change, message)}
      >
        <SettingsActionText activeTint={overrides}>{title}</SettingsActionText>
      </Button>
    </SettingsRow>
  )
  return (
    <SheetActionGroup>
      {action(
        `Use ${label} Settings for All Books`,
        makeDefaults,
        `${label} settings now apply to all books`,
      )}
      {action('Revert to Defaults', revert, `${label} settings reverted to defaults`)}
    </SheetActionGroup>
  )
}

export const TextTab = ({ bookUuid, onRequestClose }: Closable & { bookUuid: string }) => (
  <SettingsSection label="This Book">
    <TypographyControls
      bookUuid={bookUuid}
      density="compact"
      tone="inset"
      showFontScaling={false}
      includeTwoPageSpread={false}
    />
    <GroupDefaultsActions bookUuid={bookUuid} group="text" onRequestClose={onRequestClose} />
  </SettingsSection>
)

type TabProps = { bookUuid: string; format: BookFormat | null }

export function PageTab({ bookUuid, format }: TabProps) {
  const { page, themesFor, setPageTheme } = usePageThemeControls(bookUuid)
  const { verticalBarEdge } = useDisplayFeatures()
  const colorRow = (label: string, dark: boolean) => {
    const selected = page[pageThemeField(dark)] ?? null
    return (
      <MenuChoiceRow
        label={label}
        valueLabel={selected ?? 'Follow App'}
        selected={selected}
        onSelect={(name) => setPageTheme(dark, name)}
        options={[
          { label: 'Follow App', value: null },
          ...themesFor(dark).map(({ name }) => ({ label: name, value: name })),
        ]}
      />
    )
  }
  return (
    <>
      <SettingsSection label="This Book">
        <SheetCard>
          {colorRow('Light page color', false)}
          <SettingsDivider />
          {colorRow('Dark page color', true)}
          <TwoPageSpreadRow bookUuid={bookUuid} density="compact" />
        </SheetCard>
        <SheetCardFootnote>
          {'Use Text Settings for All Books, on the Text tab, also copies these settings.'}
        </SheetCardFootnote>
      </SettingsSection>
      <PageOrderSection bookUuid={bookUuid} />
      <SettingsSection label="All Books">
        <SheetCard>
          <SeekBarRow format={format} />
          <SettingsDivider />
          <PreferenceSwitchRow name="zenMode" label="Zen mode" density="compact" />
          {verticalBarEdge !== 'none' && (
            <>
              <SettingsDivider />
              <PreferenceSwitchRow name="duoVoduroFullWidth" label="Full-width page" density="compact" />
            </>
          )}
          <PageCurlSwitchRow density="compact" />
          <VolumeKeysSwitchRow density="compact" />
        </SheetCard>
      </SettingsSection>
    </>
  )
}

function PageOrderSection({ bookUuid }: { bookUuid: string }) {
  const { book, format } = useVoduroBook()
  const { global, own } = useReadingPreferences(bookUuid)
  const [update] = useUpdateBookPreferenceMutation()
  if (book?.uuid !== bookUuid) return null
  if (!manifestIsFixedLayout(format === 'readaloud' ? book.readaloud?.epubManifest : book.ebook?.manifest))
    return null
  const choice = parseBookReadingDirection(own?.readingDirection)
  const libraryOrder = libraryReadsRightToLeft(global.rightToLeftLibraries, libraryKeyFor(book.serverUuid))
    ? 'rtl'
    : 'ltr'
  return (
    <SettingsSection label="Page Order">
      <SheetCard>
        <MenuChoiceRow<string | null>
          label="Page order"
          valueLabel={
            choice
              ? READING_DIRECTION_LABELS[choice]
              : `Follow Library (${READING_DIRECTION_LABELS[libraryOrder]})`
          }
          options={[
            { label: 'Follow Library', value: null },
            ...Object.entries(READING_DIRECTION_LABELS).map(([value, label]) => ({ label, value })),
          ]}
          selected={choice}
          onSelect={(value) => update({ bookUuid, name: 'readingDirection', value })}
        />
      </SheetCard>
      <SheetCardFootnote>
        {
          "Right to Left turns pages the way manga reads. Follow Library uses the setting in this book's library."
        }
      </SheetCardFootnote>
    </SettingsSection>
  )
}

function SeekBarRow({ format }: Pick<TabProps, 'format'>) {
  const { voduro, setVoduro } = useGlobalReadingSettings()
  const field = format === 'ebook' ? 'ebookSeekBar' : 'readaloudSeekBar'
  return (
    <SettingsSwitchRow
      label="Seek bar"
      density="compact"
      checked={voduro[field] !== 'off'}
      onCheckedChange={(on) => setVoduro({ [field]: on ? defaultPreferences.voduro[field] : 'off' })}
    />
  )
}

export function AudioTab({ bookUuid, format, onRequestClose }: TabProps & Closable) {
  const { global, update } = useGlobalReadingSettings()
  const { verticalBarEdge } = useDisplayFeatures()
  return (
    <>
      <SettingsSection label="This Book">
        <PlaybackControls bookUuid={bookUuid} density="compact" tone="inset" />
        <GroupDefaultsActions bookUuid={bookUuid} group="audio" onRequestClose={onRequestClose} />
      </SettingsSection>
      {format === 'readaloud' && (
        <SettingsSection label="All Books">
          <SheetCard>
            <SettingsControlRow
              label="Readaloud color"
              density="compact"
              control={
                <ColorPickerDialog
                  label="Readaloud color"
                  key={global.readaloudColor}
                  initialValue={global.readaloudColor}
                  onSave={(value) => void update({ name: 'readaloudColor', value })}
                />
              }
            />
            <SettingsDivider />
            <PreferenceSwitchRow name="narrationMode" label="Narration mode" density="compact" />
          </SheetCard>
        </SettingsSection>
      )}
      {verticalBarEdge !== 'none' && (
        <SettingsSection label="Player">
          <SheetCard>
            <PreferenceSwitchRow name="duoChaptersBeside" label="Chapters beside player" density="compact" />
          </SheetCard>
        </SettingsSection>
      )}
    </>
  )
}
