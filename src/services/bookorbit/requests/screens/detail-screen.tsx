import { Stack, useLocalSearchParams } from 'expo-router'
import { useCallback, useState } from 'react'
import { View } from 'react-native'
import { formatBytes } from '#app/features/library/format-texts.ts'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import type { BookOrbitClient } from '#app/services/bookorbit/client.ts'
import { decideRequest, NOTE_MAX_LENGTH } from '#app/services/bookorbit/requests/api.ts'
import {
  cancelDownload,
  canGrab,
  deleteRequest,
  discardImport,
  fileImport,
  getReview,
  listAttempts,
  requestFacts,
} from '#app/services/bookorbit/requests/fulfilment.ts'
import { isClosedStatus, isOpenStatus } from '#app/services/bookorbit/requests/request.ts'
import {
  adminStatusLabel,
  dateLabel,
  dotted,
  lines,
  requestMediumLabel,
  seriesLabel,
} from '#app/services/bookorbit/requests/texts.ts'
import { FormPrimaryButton } from '#app/ui/controls/form-actions.tsx'
import { Input } from '#app/ui/controls/text-input.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { ActionMenu } from '#app/ui/menus/action-menu.tsx'
import { ReviewSection } from './review-section.tsx'
import { LoadingRow, RefreshablePage, RequestCover, TextRow } from './rows.tsx'
import { confirmAction, useFocusedLoad, useServerAction } from './server-calls.ts'

const FAILED = "BookOrbit didn't do it"
const IN_LIBRARY = 'Already in the Library…'

/** Reads a request. It is shown even if one of the later requests fails. */
async function readRequest(client: BookOrbitClient, id: number) {
  const { request, facts } = await requestFacts(client, id)
  const [review, attempts, libraries] = await Promise.all([
    request.status === 'needs_review' ? getReview(client, id).catch(() => null) : null,
    listAttempts(client, id).catch(() => []),
    request.status === 'pending' ? client.libraries().catch(() => []) : [],
  ])
  return { request, facts, review, attempts, libraries }
}
type Loaded = Awaited<ReturnType<typeof readRequest>>
type Act = (
  call: (client: BookOrbitClient) => Promise<unknown>,
  question?: Parameters<typeof confirmAction>,
) => void

function Summary({ request, facts }: Loaded) {
  const { decidedByName } = request
  const details = Object.entries({
    'Asked by': [request.requesterName || 'Someone', dateLabel(request.createdAt)].filter(Boolean).join(', '),
    'Also waiting': request.subscriberNames.join(', '),
    'Their note': request.note,
    Series: seriesLabel(request),
    ISBN: facts.isbn13,
    Language: facts.language,
    Library: request.targetLibraryName,
    [request.status === 'rejected' ? 'Rejected by' : 'Approved by']:
      decidedByName && lines(decidedByName, dateLabel(request.decidedAt), request.decisionNote),
  })
  const state = dotted(requestMediumLabel(request.mediaKind), adminStatusLabel(request))
  return (
    <>
      <ListSection>
        <TextRow
          title={request.title}
          subtitle={lines(facts.subtitle, request.authors.join(', '), state, request.statusReason)}
          leading={<RequestCover url={request.coverUrl} width={64} />}
        />
      </ListSection>
      <ListSection header="Details">
        {details.flatMap(([title, text]) =>
          text ? <TextRow key={title} title={title} subtitle={text} /> : [],
        )}
      </ListSection>
    </>
  )
}

function DecideSection({
  request: { id, title },
  facts,
  libraries,
  isBusy,
  act,
}: Loaded & { isBusy: boolean; act: Act }) {
  const [note, setNote] = useState('')
  const [libraryId, setLibraryId] = useState(facts.targetLibraryId)
  const choices = libraries.map((library) => ({
    title: library.name,
    checked: library.id === libraryId,
    run: () => setLibraryId(library.id),
  }))
  return (
    <>
      <ListSection
        header="Decide"
        footer="The note goes to the people who asked. Approved books land in the library you pick."
      >
        {choices.length > 0 && (
          <TextRow
            title="Library"
            subtitle={choices.find(({ checked }) => checked)?.title ?? "BookOrbit's default"}
            trailing={<ActionMenu label="Choose the library" actions={choices} />}
          />
        )}
        <View className="p-4">
          <Input
            multiline
            placeholder="Note (optional)"
            accessibilityLabel="Note to the people who asked"
            maxLength={NOTE_MAX_LENGTH}
            value={note}
            onChangeText={setNote}
            className="h-24 py-2"
          />
        </View>
      </ListSection>
      <FormPrimaryButton
        title="Approve"
        disabled={isBusy}
        onPress={() => act((client) => decideRequest(client, id, 'approve', { note, libraryId }))}
      />
      <ListSection>
        <TextRow
          title="Reject"
          destructive
          chevron={false}
          onPress={() =>
            act(
              (client) => decideRequest(client, id, 'reject', { note }),
              [`Reject "${title}"?`, "The people who asked are told it won't be added.", 'Reject'],
            )
          }
        />
      </ListSection>
    </>
  )
}

function DownloadSection({ request: { id, status }, facts: { download }, act }: Loaded & { act: Act }) {
  if (!download || !['grabbed', 'downloading', 'importing'].includes(status)) return null
  const stop = () =>
    act(
      (client) => cancelDownload(client, id, download.id),
      ['Stop this download?', 'The request stays open, so you can pick another release.', 'Stop'],
    )
  return (
    <ListSection header="Download">
      <TextRow
        title={download.releaseTitle}
        subtitle={dotted(
          `${Math.round(download.progressPercent)}%`,
          formatBytes(download.sizeBytes),
          download.clientName,
          download.automated ? 'Picked by BookOrbit' : 'Picked by hand',
        )}
      />
      {status !== 'importing' && <TextRow title="Stop Download" destructive chevron={false} onPress={stop} />}
    </ListSection>
  )
}

function RequestPage({
  serverUuid,
  loaded,
  reload,
}: {
  serverUuid: string
  loaded: Loaded
  reload: () => Promise<void>
}) {
  const {
    request: { id, title, status },
    review,
    attempts,
  } = loaded
  const { tabPush } = useTabRouter()
  const { run, runAndLeave, isBusy } = useServerAction(serverUuid)
  const act: Act = async (call, question) => {
    if (!question || (await confirmAction(...question)))
      await run(FAILED, (client) => call(client).then(reload))
  }
  async function remove() {
    const isSure = await confirmAction(
      'Delete this request?',
      "It leaves everyone's history. Books already in the library stay.",
      'Delete',
    )
    if (isSure) await runAndLeave(FAILED, (client) => deleteRequest(client, id))
  }
  const openMatch = () =>
    tabPush(`bookorbit-request-match/${serverUuid}?id=${id}&q=${encodeURIComponent(title)}`)
  const menu = [
    isOpenStatus(status) && { title: IN_LIBRARY, icon: 'checkmark.circle', run: openMatch },
    isClosedStatus(status) && { title: 'Delete Request', icon: 'trash', destructive: true, run: remove },
  ]
  return (
    <>
      <Stack.Screen
        options={{ title, headerRight: () => <ActionMenu label="More for this request" actions={menu} /> }}
      />
      <Summary {...loaded} />
      {status === 'pending' && <DecideSection {...loaded} isBusy={isBusy} act={act} />}
      {canGrab(status) && (
        <ListSection
          header="Find a Copy"
          footer={
            status === 'failed'
              ? "BookOrbit couldn't find one on its own. Search your sources and pick a release."
              : 'Search your sources, compare releases and send one to download.'
          }
        >
          <TextRow
            icon="magnifyingglass"
            title="Search Sources"
            onPress={() => tabPush(`bookorbit-request-releases/${serverUuid}?id=${id}`)}
          />
        </ListSection>
      )}
      <DownloadSection {...loaded} act={act} />
      {review && (
        <ReviewSection
          review={review}
          isBusy={isBusy}
          onFile={() => act((client) => fileImport(client, id))}
          onDiscard={() =>
            act(
              (client) => discardImport(client, id),
              [
                'Discard this download?',
                'The files are thrown away and the request goes back to needing a copy.',
                'Discard',
              ],
            )
          }
        />
      )}
      {isOpenStatus(status) && (
        <ListSection footer="When the book is already in the library, close the request with it instead of downloading another copy.">
          <TextRow icon="checkmark.circle" title={IN_LIBRARY} onPress={openMatch} />
        </ListSection>
      )}
      {attempts.length > 0 && (
        <ListSection header="Downloads">
          {attempts.map((attempt) => (
            <TextRow
              key={attempt.id}
              title={attempt.releaseTitle}
              subtitle={lines(
                dotted(
                  attempt.status,
                  formatBytes(attempt.sizeBytes),
                  attempt.clientName ?? attempt.indexerName,
                ),
                attempt.errorMessage,
                dateLabel(attempt.createdAt),
              )}
            />
          ))}
        </ListSection>
      )}
    </>
  )
}

/** Shows one request to its approver. The server refuses actions that the account may not do. */
export function BookOrbitRequestDetailScreen() {
  const { uuid: serverUuid, id } = useLocalSearchParams<{ uuid: string; id: string }>()
  const read = useCallback((client: BookOrbitClient) => readRequest(client, Number(id)), [id])
  const { data, error, reload } = useFocusedLoad(serverUuid, read)
  return (
    <RefreshablePage refresh={reload}>
      {data ? (
        <RequestPage serverUuid={serverUuid} loaded={data} reload={reload} />
      ) : (
        <ListSection>
          {error ? (
            <TextRow
              title="BookOrbit didn't answer"
              subtitle={syncErrorMessage(error)}
              onPress={() => void reload()}
            />
          ) : (
            <LoadingRow title="Loading the request" />
          )}
        </ListSection>
      )}
    </RefreshablePage>
  )
}
