import { useCallback, useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { getNetworkPath } from '#app/core/native/device-facts.ts'
import { diagnoseFailure } from '#app/features/playback/diagnose-failure.ts'
import { playbackIssueCleared, playbackIssueRaised } from '#app/features/playback/playback-slice.ts'
import { useAppDispatch, useAppSelector } from '#app/store/hooks.ts'
import { useIsFocused, useIsNotBackground } from '#app/ui/layout/focus-hooks.ts'
import { useCheckServerConnectionsHealthMutation, useListServerHealthQuery } from './connection-endpoints.ts'
import { isServerDown, type ServerStatus } from './health-rules.ts'
import { useServerHealthPolling } from './use-server-health-polling.ts'

/** Causes of a playback issue that is over when the server answers again. */
const RETRACTABLE_CAUSES = new Set([
  'offline',
  'all-servers-down',
  'server-unreachable',
  'auth-failed',
  'no-access',
])
export const isRetractableCause = (cause: string | null | undefined): boolean =>
  RETRACTABLE_CAUSES.has(cause ?? '')

function decideBookServerIssue({
  reporting,
  status,
  ownsIssue,
}: {
  reporting: boolean
  status: ServerStatus | null
  ownsIssue: boolean
}): 'none' | 'raise' | 'clear' {
  if (!reporting) return 'none'
  if (isServerDown(status)) return ownsIssue ? 'none' : 'raise'
  return status === 'connected' && ownsIssue ? 'clear' : 'none'
}

type BookOnServer = {
  bookUuid: string | null
  serverUuid: string | null
  serverName: string
  /** True when nothing of the book is downloaded. */
  dependsOnServer: boolean
  onRecovered?: () => void
}

/** Shows on a book's page that its server is down, until it answers again. */
export function useBookServerStatus({
  bookUuid,
  serverUuid,
  serverName,
  dependsOnServer,
  onRecovered,
}: BookOnServer) {
  const dispatch = useAppDispatch()
  const { data: health } = useListServerHealthQuery(undefined, { skip: !serverUuid })
  const [checkHealth] = useCheckServerConnectionsHealthMutation()
  const check = useCallback((uuid: string) => checkHealth({ serverUuid: uuid }), [checkHealth])
  const statusByServer = useMemo(
    () => new Map(health?.map((summary) => [summary.serverUuid, summary.status])),
    [health],
  )
  const status = statusByServer.get(serverUuid ?? '') ?? null

  const isFocused = useIsFocused()
  const isInFront = useIsNotBackground()
  const isActive = Boolean(bookUuid && serverUuid) && isFocused && isInFront
  const [userRechecked, setUserRechecked] = useState(false)
  const reporting = isActive && (dependsOnServer || userRechecked)

  useEffect(() => {
    if (isActive && dependsOnServer && serverUuid) void check(serverUuid)
  }, [check, dependsOnServer, isActive, serverUuid])

  useServerHealthPolling({
    serverUuids: serverUuid ? [serverUuid] : [],
    statusByServer,
    enabled: reporting && isServerDown(status),
    check,
  })

  const wasDown = useRef(false)
  const recovered = useEffectEvent(() => onRecovered?.())
  useEffect(() => {
    if (isServerDown(status)) wasDown.current = true
    else if (status === 'connected' && wasDown.current) {
      wasDown.current = false
      recovered()
    }
  }, [status])

  const ownsIssue = useAppSelector(
    ({ playback: { playbackIssue } }) =>
      playbackIssue?.bookUuid === bookUuid && isRetractableCause(playbackIssue?.cause),
  )
  const decision = decideBookServerIssue({ reporting, status, ownsIssue })
  useEffect(() => {
    if (decision === 'clear') dispatch(playbackIssueCleared())
    if (decision !== 'raise' || !bookUuid) return
    const { message, cause, tappable } = diagnoseFailure({
      isOnline: getNetworkPath().isOnline,
      serverStatus: status,
      otherServerStatuses: [...statusByServer].flatMap(([uuid, other]) =>
        uuid === serverUuid ? [] : [other],
      ),
      serverName,
    })
    dispatch(playbackIssueRaised({ bookUuid, message, cause, serverUuid: tappable ? serverUuid : null }))
  }, [bookUuid, decision, dispatch, serverName, serverUuid, status, statusByServer])

  function recheck(): void {
    if (!serverUuid) return
    setUserRechecked(true)
    void check(serverUuid)
  }

  return { status, isUnreachable: status === 'unreachable', recheck }
}
