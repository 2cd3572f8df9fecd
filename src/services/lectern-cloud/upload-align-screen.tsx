import type { ComponentProps, ReactNode } from 'react'
import { View } from 'react-native'
import type { Server } from '#app/database/servers/servers.ts'
import { formatAlignmentStageLabel, toProgressPercent } from '#app/features/library/creation-view.ts'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { hasServerFile } from '#app/features/readalouds/server-book.ts'
import { StagePills } from '#app/features/readalouds/stage-pills.tsx'
import {
  formatFileSize,
  inferDisplayName,
  inferMimeTypeLabel,
  type UploadKind,
} from '#app/features/readalouds/upload/file-names.ts'
import { ServersPageLayout } from '#app/features/sources/servers-page-layout.tsx'
import { showConfirmation } from '#app/platform/display/dialogs.ts'
import { useListBooksQuery } from '#app/services/storyteller/server-api.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { useForegroundPollInterval } from '#app/ui/layout/focus-hooks.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { ProgressBar } from '#app/ui/messages/progress-bar.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { useLecternCloudUiState } from './ui-state.ts'
import {
  UPLOAD_ALIGN_STAGES,
  UPLOAD_KINDS,
  type UploadAlignFlow,
  useUploadAlignFlow,
} from './upload-align-flow.ts'

const LIST_POLL_MS = 5000
const STAGES = {
  select: { chip: 'Select', label: 'Select files' },
  verify: { chip: 'Verify', label: 'Verify files' },
  upload: { chip: 'Upload', label: 'Upload in progress' },
  align: { chip: 'Align', label: 'Alignment' },
  download: { chip: 'Download', label: 'Download' },
}
const NEEDS_BOTH = 'Alignment requires both audiobook and ebook on the server.'

type FlowProps = { flow: UploadAlignFlow }

const countSelected = (flow: UploadAlignFlow) => UPLOAD_KINDS.filter((kind) => flow[kind]).length
const hasBothFiles = ({ serverBook }: UploadAlignFlow) =>
  hasServerFile(serverBook, 'ebook') && hasServerFile(serverBook, 'audiobook')

const Card = ({ children, ...section }: { header?: string; footer?: string; children: ReactNode }) => (
  <ListSection {...section}>
    <View className="gap-3 p-5">{children}</View>
  </ListSection>
)
const Action = ({ label, ...button }: ComponentProps<typeof Button> & { label: string }) => (
  <Button {...button}>
    <Text>{label}</Text>
  </Button>
)
const Progress = ({
  label,
  percent,
  text = `${percent}%`,
}: {
  label: string
  percent: number
  text?: string
}) => (
  <View className="gap-1.5">
    <View className="flex-row justify-between">
      <Text>{label}</Text>
      <Text variant="muted">{text}</Text>
    </View>
    <ProgressBar progress={percent} />
  </View>
)

function hintOf(flow: UploadAlignFlow): string {
  const ready = hasBothFiles(flow) ? 'Both files are present. Start alignment when ready.' : NEEDS_BOTH
  return {
    select: countSelected(flow)
      ? 'Selection looks good. Continue to verify.'
      : 'Select at least one file to continue.',
    verify: 'Confirm your files, then upload to Lectern Cloud.',
    upload: 'Uploading selected files to Lectern Cloud.',
    align: flow.isAlignmentActive ? 'Alignment is running. Status refreshes automatically.' : ready,
    download: 'Download aligned assets when processing completes.',
  }[flow.stage]
}

function HeaderCard({ flow }: FlowProps) {
  const step = UPLOAD_ALIGN_STAGES.indexOf(flow.stage)
  return (
    <Card>
      <Text className="text-lg font-semibold">Upload & Align</Text>
      <Text variant="muted">
        Upload an EPUB and/or one audiobook file (.m4b or .m4a). At least one file is required.
      </Text>
      <View className="flex-row justify-between">
        <Text className="font-medium">{STAGES[flow.stage].label}</Text>
        <Text variant="muted">{`${step + 1} / ${UPLOAD_ALIGN_STAGES.length}`}</Text>
      </View>
      <StagePills
        labels={UPLOAD_ALIGN_STAGES.map((stage, index) => (index < step ? 'Done' : STAGES[stage].chip))}
        current={step}
      />
      <Text variant="muted" aria-live="polite">
        {hintOf(flow)}
      </Text>
    </Card>
  )
}

function UploadFileCard({ flow, kind }: FlowProps & { kind: UploadKind }) {
  const name = kind === 'epub' ? 'Ebook' : 'Audiobook'
  const file = flow[kind]?.file
  const label = file ? 'Replace' : 'Select file'
  return (
    <View className="bg-secondary/40 gap-2 rounded-xl p-3">
      <Text className="font-medium">{`${name} (optional)`}</Text>
      {file && <Text numberOfLines={2}>{inferDisplayName(file, name)}</Text>}
      {file && (
        <Text variant="muted">
          {[formatFileSize(file.size), inferMimeTypeLabel(file, kind)].filter(Boolean).join(' • ')}
        </Text>
      )}
      <Action
        label={label}
        accessibilityLabel={`${label}, ${name}`}
        variant={file ? 'secondary' : 'default'}
        disabled={flow.stage === 'upload'}
        onPress={() => flow.pick(kind)}
      />
    </View>
  )
}

function SelectSection({ flow, server }: FlowProps & { server: Server }) {
  const { data: books } = useListBooksQuery(
    { serverUuid: server.uuid },
    { pollingInterval: useForegroundPollInterval(LIST_POLL_MS) },
  )
  const active = books?.find(({ readaloud }) => readaloud?.status === 'PROCESSING')
  return (
    <Card
      header="Select"
      footer="EPUB and audio are optional individually, but at least one file is required."
    >
      <Text variant="muted">{`Using Lectern Cloud server: ${server.baseUrl}\nSession status: Active`}</Text>
      {active && (
        <Text variant="muted">{`Active alignment: ${active.title} - ${formatAlignmentStageLabel(active.readaloud?.currentStage)} (${toProgressPercent(active.readaloud?.stageProgress)}%)`}</Text>
      )}
      {UPLOAD_KINDS.map((kind) => (
        <UploadFileCard key={kind} flow={flow} kind={kind} />
      ))}
      <Action
        label="Continue to verify"
        disabled={!countSelected(flow) || flow.stage === 'upload'}
        onPress={() => flow.setStage('verify')}
      />
    </Card>
  )
}

function VerifySection({ flow }: FlowProps) {
  const busy = flow.stage === 'upload'
  return (
    <Card header="Verify" footer="Confirm files before upload. Replace either file if needed.">
      <Text className="font-medium">Selected files</Text>
      <Text variant="muted">{`${countSelected(flow)} file(s) selected\nUpload chunk size: ${Math.max(1, Math.round(flow.chunkSizeBytes / 2 ** 20))} MB`}</Text>
      <Action
        label="Edit file selection"
        variant="secondary"
        disabled={busy}
        onPress={() => flow.setStage('select')}
      />
      <Action
        label={busy ? 'Uploading...' : 'Upload now'}
        disabled={busy || !countSelected(flow)}
        onPress={flow.upload}
      />
      {busy && <Text variant="muted">Upload started. Please wait...</Text>}
    </Card>
  )
}

const UploadStatusSection = ({ flow }: FlowProps) => (
  <Card header="Upload status">
    {UPLOAD_KINDS.map((kind) => {
      const selected = flow[kind]
      return (
        selected && (
          <Progress
            key={kind}
            label={kind === 'epub' ? 'EPUB' : 'Audiobook'}
            percent={selected.percent}
            text={selected.uploaded ? 'Uploaded' : undefined}
          />
        )
      )
    })}
  </Card>
)

function AlignmentSection({ flow }: FlowProps) {
  const { router, tab } = useTabRouter()
  const { serverBook, localBookUuid, isStarting, isStopping } = flow
  const readaloud = serverBook?.readaloud
  const yesOrNo = (format: 'ebook' | 'audiobook') => (hasServerFile(serverBook, format) ? 'Yes' : 'No')
  return (
    <Card
      header="Alignment"
      footer={hasBothFiles(flow) ? 'Both files are present. You can start alignment.' : NEEDS_BOTH}
    >
      <Text>{`Ebook uploaded: ${yesOrNo('ebook')}\nAudiobook uploaded: ${yesOrNo('audiobook')}\nReadaloud status: ${readaloud?.status ?? 'Not started'}`}</Text>
      {flow.isAlignmentActive && (
        <Progress
          label={formatAlignmentStageLabel(readaloud?.currentStage)}
          percent={toProgressPercent(readaloud?.stageProgress)}
        />
      )}
      <Text variant="muted">
        Transcription is tuned for English audiobooks. Other languages can be processed, but results may vary.
      </Text>
      <Action label="Refresh status" variant="secondary" onPress={flow.refresh} />
      {flow.isAlignmentActive ? (
        <Action
          label={isStopping ? 'Stopping...' : 'Stop alignment'}
          variant="destructive"
          disabled={isStopping}
          onPress={flow.stopAlignment}
        />
      ) : (
        <Action
          label={isStarting ? 'Starting alignment...' : 'Start alignment'}
          disabled={isStarting || !hasBothFiles(flow)}
          onPress={flow.startAlignment}
        />
      )}
      {readaloud?.status === 'ALIGNED' &&
        (['readaloud', 'ebook', 'audiobook'] as const).map((format) => (
          <Action
            key={format}
            label={`Download ${format}`}
            variant={format === 'readaloud' ? 'default' : 'secondary'}
            onPress={() => flow.download(format)}
          />
        ))}
      {localBookUuid && (
        <Action
          label="Open book details"
          variant="secondary"
          onPress={() => router.push(`/${tab}/book/${localBookUuid}`)}
        />
      )}
    </Card>
  )
}

function WorkingSections({ flow, server }: FlowProps & { server: Server }) {
  const step = UPLOAD_ALIGN_STAGES.indexOf(flow.stage)
  async function confirmReset() {
    if (
      await showConfirmation('Reset upload flow', 'This clears selected files and state.', 'Reset', {
        destructive: true,
      })
    )
      flow.reset()
  }
  const errors = { 'Upload error': flow.uploadError, 'Alignment error': flow.alignError }
  return (
    <>
      <SelectSection flow={flow} server={server} />
      {step >= 1 && <VerifySection flow={flow} />}
      {step >= 2 && <UploadStatusSection flow={flow} />}
      {step >= 3 && <AlignmentSection flow={flow} />}
      {Object.entries(errors).map(
        ([header, text]) =>
          !!text && (
            <Card key={header} header={header}>
              <Text role="alert" className="text-destructive">
                {text}
              </Text>
            </Card>
          ),
      )}
      <Card header="Session">
        <Action label="Reset flow" variant="secondary" onPress={() => void confirmReset()} />
      </Card>
    </>
  )
}

export function UploadAlignScreen() {
  const { router, tab } = useTabRouter()
  const { lecternCloudServer: server, hasAccessToken } = useLecternCloudUiState()
  const flow = useUploadAlignFlow(hasAccessToken ? server?.uuid : undefined)
  return (
    <ServersPageLayout>
      <HeaderCard flow={flow} />
      {!server && (
        <ListSection
          header="Lectern Cloud required"
          footer="Connect Lectern Cloud in Servers & Sources before using Upload & Align."
        >
          <ListRow
            title="Go to Servers & Sources"
            icon="server.rack"
            onPress={() => router.push(`/${tab}/servers`)}
          />
        </ListSection>
      )}
      {server && !hasAccessToken && (
        <Card
          header="Lectern Cloud session refresh required"
          footer="Lectern Cloud needs a fresh session before upload and alignment can start."
        >
          <Text variant="muted">{`Connected server: ${server.baseUrl}`}</Text>
          <Action label="Re-sync Lectern Cloud access" onPress={() => router.push(`/${tab}/lectern-cloud`)} />
        </Card>
      )}
      {server && hasAccessToken && <WorkingSections flow={flow} server={server} />}
    </ServersPageLayout>
  )
}
