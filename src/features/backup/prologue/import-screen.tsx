import { type ReactNode, useEffect, useState } from 'react'
import { ActivityIndicator, View } from 'react-native'
import { logger } from '#app/core/logging/logger.ts'
import { diskFailureMessage } from '#app/features/import/refusals.ts'
import { countOf } from '#app/lib/text/format.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { pickDocument } from '#app/platform/storage/document-picker.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { ProgressBar } from '#app/ui/messages/progress-bar.tsx'
import { LoadingView } from '#app/ui/settings/cards.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { importHistory, type LastImport, previewExport, readLastImport, saveSafetyCopy } from './history.ts'
import type { HistoryCounts, Match, Preview } from './matching.ts'

type State =
  | { phase: 'idle' | 'unzipping' | 'parsing' | 'backup' }
  | { phase: 'preview'; preview: Preview }
  | { phase: 'write'; done: number; total: number }
  | { phase: 'done'; counts: HistoryCounts }

const books = (count: number) => countOf(count, 'book')

const Notes = ({ children }: { children: ReactNode }) => <View className="gap-2 p-4">{children}</View>
const Note = ({ children }: { children: ReactNode }) => (
  <Text variant="muted" className="text-sm">
    {children}
  </Text>
)

const Counts = ({ completedCount, readingCount, tbrCount }: HistoryCounts) =>
  Object.entries({ Completed: completedCount, Reading: readingCount, 'To Be Read': tbrCount }).map(
    ([label, count]) => (
      <Text key={label}>
        <Text className="font-bold">{count}</Text> → {label}
      </Text>
    ),
  )

const Working = ({ title, note, children }: { title: string; note: string; children?: ReactNode }) => (
  <View aria-live="polite" className="bg-background flex-1 items-center justify-center gap-3 p-8">
    <ActivityIndicator aria-hidden size="large" />
    <Text>{title}</Text>
    {children}
    <Note>{note}</Note>
  </View>
)

function usePrologueImport() {
  const [state, setState] = useState<State>({ phase: 'idle' })
  const [lastImport, setLastImport] = useState<LastImport | null>(null)
  useEffect(() => void readLastImport().then(setLastImport), [])

  const cancel = () => setState({ phase: 'idle' })
  function giveUp(title: string, message: string, error?: unknown) {
    cancel()
    void showAlert(title, diskFailureMessage(error) ?? message)
  }

  async function pick() {
    cancel()
    try {
      const picked = await pickDocument()
      if (!picked) return
      const preview = await previewExport(picked, (phase) => setState({ phase }))
      if (preview) setState({ phase: 'preview', preview })
      else giveUp('No history found', 'The selected database has no read history or reading-list books.')
    } catch (error) {
      logger.error('Prologue import parse error', error)
      giveUp(
        'Import failed',
        "Couldn't read that backup. Select your Prologue export, the .zip or the .db inside it.",
        error,
      )
    }
  }

  async function apply(matches: readonly Match[]) {
    setState({ phase: 'backup' })
    try {
      await saveSafetyCopy()
    } catch (error) {
      logger.error('[Prologue] pre-import backup failed', error)
      return giveUp(
        'Import canceled',
        "Couldn't create a safety backup of your library first, so nothing was changed. Please try again.",
        error,
      )
    }
    const showProgress = (done: number) => setState({ phase: 'write', done, total: matches.length })
    try {
      showProgress(0)
      const summary = await importHistory(matches, showProgress)
      setLastImport(summary)
      setState({ phase: 'done', counts: summary })
    } catch (error) {
      logger.error('Prologue import write error', error)
      giveUp('Import failed', 'Something went wrong while saving.', error)
    }
  }
  return { state, lastImport, pick, apply, cancel }
}

function PreviewSections({
  preview,
  onImport,
  onCancel,
}: {
  preview: Preview
  onImport: () => void
  onCancel: () => void
}) {
  const { matches, idMatched, titleMatched, skipped } = preview
  return (
    <>
      <ListSection header="Ready to import read history">
        <Notes>
          <Note>{books(matches.length)} from your Prologue history matched your library:</Note>
          <Counts {...preview} />
          <Note>
            {idMatched} matched by Plex ID, {titleMatched} by title.
          </Note>
          {skipped > 0 && (
            <Note>{`${books(skipped)} from Prologue weren't found in your library and will be skipped.`}</Note>
          )}
        </Notes>
      </ListSection>
      <ListSection footer="Nothing is downloaded. This only updates reading statuses and your To Be Read list. A backup is saved first, so you can restore it from Settings → Sync & Notifications → Backup & Restore → All Backups.">
        <ListRow
          title={`Import read history for ${books(matches.length)}`}
          icon="checkmark.circle"
          chevron={false}
          onPress={onImport}
        />
        <ListRow title="Cancel" icon="xmark.circle" chevron={false} onPress={onCancel} />
      </ListSection>
      {matches.length > 0 && (
        <ListSection header="Matched books">
          <Notes>
            {matches.map(({ bookUuid, localTitle }) => (
              <Text key={bookUuid} className="text-sm">
                {localTitle}
              </Text>
            ))}
          </Notes>
        </ListSection>
      )}
    </>
  )
}

export function PrologueImportScreen() {
  const { state, lastImport, pick, apply, cancel } = usePrologueImport()
  const stayNote = 'Keep this screen open until it finishes.'
  if (state.phase === 'unzipping')
    return <Working title="Unzipping backup…" note="Large Prologue backups can take a minute." />
  if (state.phase === 'parsing') return <LoadingView />
  if (state.phase === 'backup') return <Working title="Backing up your library…" note={stayNote} />
  if (state.phase === 'write') {
    const percent = state.total && Math.round((100 * state.done) / state.total)
    return (
      <Working title="Applying your read history…" note={stayNote}>
        <View className="w-full max-w-80">
          <ProgressBar progress={percent} accessibilityLabel="Import progress" />
        </View>
        <Note>{`${state.done} of ${state.total} books (${percent}%)`}</Note>
      </Working>
    )
  }
  const pickRow = (title: string) => (
    <ListRow title={title} icon="arrow.down.circle" onPress={() => void pick()} />
  )
  return (
    <SettingsScreen>
      {state.phase === 'preview' && (
        <PreviewSections
          preview={state.preview}
          onImport={() => void apply(state.preview.matches)}
          onCancel={cancel}
        />
      )}
      {state.phase === 'done' && (
        <>
          <ListSection header="Read history imported">
            <Notes>
              <Counts {...state.counts} />
              <Note>
                A backup was saved right before importing. To undo, go to Settings → Sync & Notifications →
                Backup & Restore.
              </Note>
            </Notes>
          </ListSection>
          <ListSection>{pickRow('Import another backup')}</ListSection>
        </>
      )}
      {state.phase === 'idle' && (
        <ListSection header="Import read history from Prologue">
          <Notes>
            <Note>
              Select your Prologue library export (the .zip, or the .db inside it) to import your read
              history: finished books become Completed, in-progress become Reading, and your pinned reading
              list is added to To Be Read. Books are matched by Plex ID first, then by title and author.
            </Note>
            <Note>
              For the most accurate match, make sure the same Plex server is connected in both Prologue and
              Lectern Voduro before importing.
            </Note>
          </Notes>
          {pickRow('Select Prologue backup')}
        </ListSection>
      )}
      {state.phase === 'idle' && lastImport && (
        <ListSection header="Last import">
          <Notes>
            <Counts {...lastImport} />
            <Text variant="muted" className="text-xs">
              {new Date(lastImport.at).toLocaleString()} · undo from Settings → Sync & Notifications → Backup
              & Restore
            </Text>
          </Notes>
        </ListSection>
      )}
    </SettingsScreen>
  )
}
