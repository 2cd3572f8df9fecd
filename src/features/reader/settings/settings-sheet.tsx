import { type ReactNode, useRef, useState } from 'react'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { hasBookKey } from '#app/database/links/book-keys.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { NarrationTab } from '#app/features/narration/screens/reader-tab.tsx'
import { NOT_FROM_SERVER, syncSourcesText } from '#app/features/positions/server-sync/sync-messages.ts'
import { useSyncProgressNow } from '#app/features/positions/server-sync/sync-now.ts'
import { useVoduroBook } from '#app/features/reader/book-context.ts'
import {
  type SheetControlRef,
  type SheetTab,
  SheetTabPanel,
  ToolbarSheet,
} from '#app/features/reader/chrome/toolbar-sheet.tsx'
import { HAS_NARRATION } from '#app/platform/system.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import { prepareNoticeToast } from '#app/store/undo-toast.ts'
import { SettingsSection } from '#app/ui/settings/sections.tsx'
import { SheetScrollView } from '#app/ui/sheets/sheet-frames.tsx'
import type { TrueSheetHandle } from '#app/ui/sheets/true-sheet.tsx'
import { VoduroQuickStrip } from './quick-strip.tsx'
import { AudioTab, type Closable, PageTab, TextTab } from './settings-tabs.tsx'
import { SheetCard, SheetCardFootnote, VoduroSyncRow } from './sheet-rows.tsx'

/** The reader's sheet for the look of the open book. */
export function SettingsItem({ controlRef }: { controlRef?: SheetControlRef }) {
  const { bookUuid, format, audioBookUuid } = useVoduroBook()
  const sheet = useRef<TrueSheetHandle>(null)
  const [selectedIndex, setSelectedIndex] = useState(0)
  const tabs = useVoduroSettingsTabs({
    bookUuid,
    format,
    audioBookUuid,
    onRequestClose: async () => sheet.current?.dismiss(),
  })
  return (
    <ToolbarSheet
      sheet={sheet}
      controlRef={controlRef}
      label="Reading settings"
      icon="textformat"
      dimmed={false}
    >
      {!!bookUuid && (
        <>
          <VoduroQuickStrip bookUuid={bookUuid} />
          <SheetTabPanel
            accessibilityLabel="Reading settings sections"
            tabs={tabs}
            selectedIndex={selectedIndex}
            onChange={setSelectedIndex}
          />
        </>
      )}
    </ToolbarSheet>
  )
}

function useVoduroSettingsTabs({
  bookUuid,
  format,
  audioBookUuid,
  onRequestClose,
}: Closable & {
  bookUuid: string | null
  format: BookFormat | null
  audioBookUuid: string | null
}): SheetTab[] {
  const { bottom } = useSafeAreaInsets()
  if (!bookUuid) return []
  // An ebook with its audiobook playing along is set up like a readaloud
  const shownFormat = audioBookUuid ? 'readaloud' : format
  const tab = (label: string, sections: ReactNode) => ({
    label,
    content: (
      <SheetScrollView bottomInset={bottom}>
        {sections}
        <SyncProgressSection bookUuid={bookUuid} onRequestClose={onRequestClose} />
      </SheetScrollView>
    ),
  })
  const tabs = [
    tab('Text', <TextTab bookUuid={bookUuid} onRequestClose={onRequestClose} />),
    tab('Page', <PageTab bookUuid={bookUuid} format={shownFormat} />),
  ]
  if (shownFormat && shownFormat !== 'ebook')
    tabs.push(
      tab(
        'Audio',
        <AudioTab
          bookUuid={audioBookUuid ?? bookUuid}
          format={shownFormat}
          onRequestClose={onRequestClose}
        />,
      ),
    )
  else if (HAS_NARRATION)
    tabs.push(tab('Narration', <NarrationTab bookUuid={bookUuid} onRequestClose={onRequestClose} />))
  return tabs
}

function SyncProgressSection({ bookUuid, onRequestClose }: Closable & { bookUuid: string }) {
  const dispatch = useAppDispatch()
  const { book } = useVoduroBook()
  const { available, icloud, servers, unavailableReason, syncNow } = useSyncProgressNow(bookUuid, {
    withServers: true,
  })
  if (!available && !unavailableReason) return null
  if (book && !hasBookKey(book))
    return (
      <SettingsSection label="Progress">
        <SheetCardFootnote>{NOT_FROM_SERVER}.</SheetCardFootnote>
      </SettingsSection>
    )
  const { hint, footnote } = syncSourcesText(servers, icloud)
  const sync = async () => {
    // The outcome is a toast, which the sheet would cover
    await onRequestClose()
    if (available) await syncNow()
    else
      dispatch(
        prepareNoticeToast(
          'Turn on Sync across my devices in Settings › Sync & Notifications › Sync & Network',
        ),
      )
  }
  return (
    <SettingsSection label="Progress">
      <SheetCard>
        <VoduroSyncRow hint={hint} onPress={() => void sync()} />
      </SheetCard>
      <SheetCardFootnote>
        {available
          ? footnote
          : 'Sync across my devices is off in Settings › Sync & Notifications › Sync & Network.'}
      </SheetCardFootnote>
    </SettingsSection>
  )
}
