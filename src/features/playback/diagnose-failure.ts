import type { ServerStatus } from '#app/features/sources/health/health-rules.ts'

type Health = {
  isOnline: boolean
  serverStatus: ServerStatus | null | undefined
  otherServerStatuses: readonly ServerStatus[]
  serverName: string
}
/** `tappable`: a tap on the message opens the server's page, which can help. */
type Diagnosis = { cause: string; message: string; tappable: boolean }

export const signInAgainMessage = (serverName: string): string => `Sign in to ${serverName} again`

/** Explains a playback failure by the state of the network and the servers. */
export function diagnoseFailure({
  isOnline,
  serverStatus,
  otherServerStatuses: others,
  serverName,
}: Health): Diagnosis {
  if (!isOnline) return { cause: 'offline', message: "You're offline", tappable: false }
  if (serverStatus === 'auth_failed')
    return { cause: 'auth-failed', message: signInAgainMessage(serverName), tappable: true }
  if (serverStatus === 'no_access')
    return {
      cause: 'no-access',
      message: `Your account no longer has access to ${serverName}`,
      tappable: true,
    }
  if (serverStatus !== 'unreachable')
    return { cause: 'unknown', message: 'Something went wrong playing this book', tappable: true }
  return others.length && others.every((status) => status === 'unreachable')
    ? { cause: 'all-servers-down', message: 'Unable to communicate with servers', tappable: false }
    : { cause: 'server-unreachable', message: 'Unable to communicate with server', tappable: true }
}
