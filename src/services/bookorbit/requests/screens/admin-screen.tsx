import { uniqBy, xor } from 'es-toolkit/array'
import { Stack, useLocalSearchParams } from 'expo-router'
import { useCallback, useMemo, useState } from 'react'
import { ScrollView } from 'react-native'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { useGetServerQuery } from '#app/features/sources/server-endpoints.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { countOf } from '#app/lib/text/format.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import type { BookOrbitClient } from '#app/services/bookorbit/client.ts'
import {
  adminViewCounts,
  bulkAdminAction,
  type BulkActionResult,
  listAdminRequests,
} from '#app/services/bookorbit/requests/api.ts'
import {
  ADMIN_VIEWS,
  type AdminAction,
  adminActions,
  type BookOrbitRequest,
  type RequestView,
  storedRequestAccess,
} from '#app/services/bookorbit/requests/request.ts'
import {
  adminStatusLabel,
  dateLabel,
  dotted,
  lines,
  requestMediumLabel,
} from '#app/services/bookorbit/requests/texts.ts'
import { FilterChip } from '#app/ui/controls/filter-chip.tsx'
import { searchBarOptions } from '#app/ui/controls/page-search.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { ActionMenu } from '#app/ui/menus/action-menu.tsx'
import {
  HeaderButton,
  LoadingRow,
  RefreshablePage,
  RequestCover,
  RequestNotificationsSection,
  RetrySection,
  TextRow,
} from './rows.tsx'
import { confirmAction, useFocusedLoad, useServerAction } from './server-calls.ts'

const ADMIN_VIEW_TITLES = {
  needs_action: 'Needs Action',
  in_progress: 'In Progress',
  finished: 'Finished',
  closed: 'Closed',
}
/** Actions with a warning ask for confirmation. */
const ACTIONS = {
  approve: { verb: 'Approve', icon: 'checkmark.circle', warning: null },
  reject: {
    verb: 'Reject',
    icon: 'xmark.circle',
    warning: "The people who asked are told it won't be added.",
  },
  delete: {
    verb: 'Delete',
    icon: 'trash',
    warning: "The request is removed from everyone's history. Books already in the library stay.",
  },
}
const SELECT_BUTTON = {
  label: 'Select',
  icon: 'checkmark.circle',
  accessibilityLabel: 'Select requests',
  accessibilityHint: 'Pick several requests to approve, reject or delete at once',
}
const DONE_BUTTON = {
  label: 'Done',
  icon: 'checkmark',
  accessibilityLabel: 'Done selecting',
  accessibilityHint: 'Stop selecting requests',
}

function matches({ title, authors, requesterName, seriesName }: BookOrbitRequest, search: string): boolean {
  const text = [title, ...authors, requesterName, seriesName].join(' ').toLowerCase()
  return search
    .toLowerCase()
    .split(/\s+/)
    .every((word) => text.includes(word))
}

function subtitleOf(request: BookOrbitRequest): string {
  const { requesterName, subscriberIds, note, decidedByName, decisionNote } = request
  return lines(
    dotted(requestMediumLabel(request.mediaKind), adminStatusLabel(request)),
    dotted(
      `Asked by ${requesterName || 'someone'}`,
      subscriberIds.length && `+${subscriberIds.length}`,
      dateLabel(request.createdAt, null),
    ),
    note && `"${note}"`,
    decidedByName && decisionNote && `${decidedByName}: ${decisionNote}`,
  )
}

function showRefusals({ updated, failed }: BulkActionResult): void {
  if (!failed.length) return
  const reasons = failed.slice(0, 5).map(({ title, reason }) => `${title}: ${reason}`)
  void showAlert(
    updated ? `${updated} done, ${failed.length} not` : "BookOrbit didn't do it",
    lines(...reasons),
  )
}

function RequesterRow({
  requests,
  chosenId,
  choose,
}: {
  requests: readonly BookOrbitRequest[]
  chosenId: number | null
  choose: (userId: number | null) => void
}) {
  const people = uniqBy(requests, ({ userId }) => userId)
    .map(({ userId, requesterName }) => ({ userId, title: requesterName || 'Someone' }))
    .toSorted((a, b) => a.title.localeCompare(b.title))
  // Stays visible while it filters, so that the filter can be removed
  if (people.length < 2 && chosenId === null) return null
  const actions = [{ userId: null, title: 'Everyone' }, ...people].map(({ userId, title }) => ({
    title,
    checked: userId === chosenId,
    run: () => choose(userId),
  }))
  return (
    <TextRow
      icon="person.2"
      title="Requested By"
      subtitle={actions.find(({ checked }) => checked)?.title ?? 'Someone with no requests here'}
      trailing={<ActionMenu label="Filter by who asked" title="Requested By" actions={actions} />}
    />
  )
}

function SelectionSection({
  visible,
  selected,
  isBusy,
  select,
  act,
}: {
  visible: readonly BookOrbitRequest[]
  selected: readonly BookOrbitRequest[]
  isBusy: boolean
  select: (ids: number[]) => void
  act: (action: AdminAction) => unknown
}) {
  const [first] = selected
  const shared = (first ? adminActions(first) : []).filter((action) =>
    selected.every((request) => adminActions(request).includes(action)),
  )
  const isAll = !!first && selected.length === visible.length
  const hint = first
    ? "These requests don't share an action: pick ones in the same state."
    : 'Tap requests to select them.'
  return (
    <ListSection footer={shared.length ? undefined : hint}>
      <TextRow
        icon="checkmark.circle"
        title={isAll ? 'Select None' : 'Select All'}
        chevron={false}
        onPress={() => select(isAll ? [] : visible.map(({ id }) => id))}
      />
      {shared.map((action) => {
        const { verb, icon, warning } = ACTIONS[action]
        return (
          <TextRow
            key={action}
            icon={icon}
            title={`${verb} ${selected.length}`}
            destructive={!!warning}
            disabled={isBusy}
            chevron={false}
            onPress={() => act(action)}
          />
        )
      })}
    </ListSection>
  )
}

function RequestRow({
  request,
  isSelected,
  onPress,
  act,
}: {
  request: BookOrbitRequest
  /** Undefined outside selection mode. */
  isSelected?: boolean
  onPress: () => void
  act: (action: AdminAction) => unknown
}) {
  const texts = { title: request.title, subtitle: subtitleOf(request) }
  if (isSelected !== undefined)
    return (
      <TextRow
        {...texts}
        role="checkbox"
        aria-checked={isSelected}
        icon={isSelected ? 'checkmark.circle.fill' : 'circle'}
        chevron={false}
        onPress={onPress}
      />
    )
  const actions = adminActions(request).map((action) => {
    const { verb, icon, warning } = ACTIONS[action]
    return { title: warning ? `${verb}…` : verb, icon, destructive: !!warning, run: () => act(action) }
  })
  return (
    <TextRow
      {...texts}
      leading={<RequestCover url={request.coverUrl} />}
      trailing={actions.length > 0 && <ActionMenu label={`Actions for ${request.title}`} actions={actions} />}
      onPress={onPress}
    />
  )
}

/** Shows all users' requests on one server, for those who manage them. */
export function BookOrbitRequestsAdminScreen() {
  const { uuid: serverUuid } = useLocalSearchParams<{ uuid: string }>()
  const { tabPush } = useTabRouter()
  const snapshot = useGetServerQuery({ uuid: serverUuid }).data?.userPermissions
  const { approver } = storedRequestAccess(snapshot)
  const [view, setView] = useState<RequestView>('needs_action')
  const [counts, setCounts] = useState<Record<RequestView, number>>()
  const [search, setSearch] = useState('')
  const [requesterId, setRequesterId] = useState<number | null>(null)
  /** Null outside selection mode. */
  const [selectedIds, setSelectedIds] = useState<number[] | null>(null)
  const read = useCallback(
    async (client: BookOrbitClient) => {
      // After a failure, the chips keep their earlier counts
      adminViewCounts(client).then(setCounts, () => {})
      return { view, requests: await listAdminRequests(client, view) }
    },
    [view],
  )
  const { data, error, reload } = useFocusedLoad(serverUuid, read)
  const { run, isBusy } = useServerAction(serverUuid)
  const header = useMemo(
    () => ({ headerSearchBarOptions: searchBarOptions(setSearch, 'Title, author or person') }),
    [],
  )

  const requests = data?.view === view ? data.requests : undefined
  const visible =
    requests?.filter(
      (request) => (requesterId ?? request.userId) === request.userId && matches(request, search),
    ) ?? []
  const selected = visible.filter(({ id }) => selectedIds?.includes(id))

  async function act(action: AdminAction, targets: readonly BookOrbitRequest[]) {
    const { verb, warning } = ACTIONS[action]
    const subject = targets.length === 1 ? `"${targets[0]?.title}"` : `${targets.length} requests`
    if (warning && !(await confirmAction(`${verb} ${subject}?`, warning, verb))) return
    const ids = targets.map(({ id }) => id)
    if (
      !(await run("BookOrbit didn't answer", (client) =>
        bulkAdminAction(client, action, ids).then(showRefusals),
      ))
    )
      return
    setSelectedIds(null)
    await reload()
  }

  const emptyFooter = search || requesterId ? 'Nothing here matches.' : 'Nothing here right now.'
  const orderFooter =
    view === 'needs_action' ? 'Oldest first: the ones waiting longest are at the top.' : undefined
  return (
    <RefreshablePage refresh={reload}>
      <Stack.Screen options={header} />
      <HeaderButton
        {...(selectedIds ? DONE_BUTTON : SELECT_BUTTON)}
        onPress={() => setSelectedIds(selectedIds ? null : [])}
      />
      {!!snapshot && !approver && (
        <ListSection footer="Managing requests needs the Manage book requests permission on your BookOrbit account.">
          <TextRow title="Your account can't manage requests" />
        </ListSection>
      )}
      <ListSection>
        <ScrollView
          horizontal
          accessibilityLabel="Which requests"
          showsHorizontalScrollIndicator={false}
          contentContainerClassName="gap-2 px-4 py-3"
        >
          {ADMIN_VIEWS.map((each) => (
            <FilterChip
              key={each}
              label={counts?.[each] ? `${ADMIN_VIEW_TITLES[each]} ${counts[each]}` : ADMIN_VIEW_TITLES[each]}
              selected={each === view}
              onPress={() => {
                setView(each)
                if (each !== view) setSelectedIds(selectedIds && [])
              }}
            />
          ))}
        </ScrollView>
        <RequesterRow requests={requests ?? []} chosenId={requesterId} choose={setRequesterId} />
      </ListSection>
      {selectedIds && (
        <SelectionSection
          visible={visible}
          selected={selected}
          isBusy={isBusy}
          select={setSelectedIds}
          act={(action) => act(action, selected)}
        />
      )}
      {!!error && (
        <RetrySection title="Couldn't load the requests" message={syncErrorMessage(error)} retry={reload} />
      )}
      {!error && !requests && (
        <ListSection>
          <LoadingRow title="Loading requests" />
        </ListSection>
      )}
      {requests && (
        <ListSection
          header={countOf(visible.length, 'request')}
          footer={visible.length ? orderFooter : emptyFooter}
        >
          {visible.map((request) => (
            <RequestRow
              key={request.id}
              request={request}
              isSelected={selectedIds ? selectedIds.includes(request.id) : undefined}
              onPress={() =>
                selectedIds
                  ? setSelectedIds(xor(selectedIds, [request.id]))
                  : tabPush(`bookorbit-request/${serverUuid}?id=${request.id}`)
              }
              act={(action) => act(action, [request])}
            />
          ))}
        </ListSection>
      )}
      {approver && <RequestNotificationsSection preference="bookOrbitRequests" serverUuid={serverUuid} />}
    </RefreshablePage>
  )
}
