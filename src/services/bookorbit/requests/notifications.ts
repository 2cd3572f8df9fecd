/*
 * Checks a server for changed book requests and posts local notifications. Each check reads the
 * requests, compares them with the state cached by the previous check, saves the new state and
 * then posts. One check serves approvers, the other users who may request books, and both depend
 * on the preference, the server being enabled, the stored rights and the notification permission.
 * Failures are logged for each check separately.
 */
import { logger } from '#app/core/logging/logger.ts'
import { getPreferences } from '#app/database/preferences.ts'
import { getServerDisplayName } from '#app/database/servers/provider-facts.ts'
import { findServer, type Server } from '#app/database/servers/servers.ts'
import { hasNotificationPermission } from '#app/features/notifications/local-notifications.ts'
import {
  postBookOrbitMyRequestsNotification,
  postBookOrbitRequestsNotification,
} from '#app/features/notifications/posting.ts'
import { createSerializer } from '#app/lib/async/serialized.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { numberOrNull } from '#app/lib/json/loose-json.ts'
import { localBookForRemote } from '#app/services/bookorbit/library/queries.ts'
import { bookOrbitClient } from '#app/services/bookorbit/session.ts'
import { readOrbitCache, writeOrbitCache } from '#app/services/bookorbit/state-cache.ts'
import {
  findMyRequestAlerts,
  myRequestNotificationCopy,
  parseMyRequestSnapshot,
  pickNewRequests,
} from './alerts.ts'
import { listAwaitingApproval, listMyRequests } from './api.ts'
import { storedRequestAccess } from './request.ts'

/**
 * Cache keys of the two recorded states: a plain fence for the admin check, a snapshot with
 * statuses for the user's own requests.
 */
const ANNOUNCED = 'admin-requests-announced'
const MY_STATUSES = 'my-requests-statuses'

async function announceNewRequests(server: Server): Promise<void> {
  const { uuid: serverUuid } = server
  const pending = await listAwaitingApproval(await bookOrbitClient(serverUuid))
  const fence = numberOrNull(await readOrbitCache(serverUuid, 0, ANNOUNCED))
  const { fresh, newFence } = pickNewRequests(pending, fence)
  // Saved before posting, so a failed post loses a notification but doesn't repeat it. A first
  // check without requests saves 0, as 0 differs from null, and the next request then counts as
  // new.
  if (newFence !== fence) await writeOrbitCache(serverUuid, 0, ANNOUNCED, newFence)
  if (!fresh.length) return
  const requests = fresh.map(({ title, requesterName }) => ({ title, requester: requesterName || null }))
  await postBookOrbitRequestsNotification({ serverUuid, serverName: getServerDisplayName(server), requests })
}

async function announceMyRequests(server: Server): Promise<void> {
  const { uuid: serverUuid } = server
  // Two pages cover the 200 newest requests, and hidden ones aren't asked for.
  const requests = await listMyRequests(await bookOrbitClient(serverUuid), { maxPages: 2 })
  const previous = parseMyRequestSnapshot(await readOrbitCache(serverUuid, 0, MY_STATUSES))
  const { alerts, snapshot } = findMyRequestAlerts(requests, previous)
  await writeOrbitCache(serverUuid, 0, MY_STATUSES, snapshot)
  const copy = myRequestNotificationCopy(alerts, getServerDisplayName(server))
  if (!copy) return
  // A single arrived book can be linked to the notification. With several alerts `only` is
  // undefined, and no book is attached.
  const [only] = alerts.length === 1 ? alerts : []
  const bookId = only?.kind === 'arrived' && (only.request.matchedBookId ?? only.request.targetBookId)
  // The book may not be in the local library yet, and a failed lookup mustn't stop the
  // notification, so both continue without a book.
  const bookUuid = bookId ? await localBookForRemote(serverUuid, bookId).catch(() => null) : null
  await postBookOrbitMyRequestsNotification({ serverUuid, ...copy, bookUuid })
}

/**
 * Each `right` is a key of `RequestAccess`, and each `preference` a key of the notification
 * settings.
 */
const CHECKS = [
  { name: 'request', preference: 'bookOrbitRequests', right: 'approver', announce: announceNewRequests },
  { name: 'my-requests', preference: 'bookOrbitMyRequests', right: 'allowed', announce: announceMyRequests },
] as const

/** Runs the checks of a server one after another, because overlapping ones would announce a change twice. */
const serialized = createSerializer()

/** Notifies of what has changed among a server's requests since the last check. Never rejects. */
export const checkRequestNotifications = (serverUuid: string): Promise<void> =>
  serialized(serverUuid, async () => {
    // The `try` is inside the loop, so a failure of the first check doesn't prevent the second.
    // Preferences and server are read again for each check, as they may change while the first one
    // waits for the network.
    for (const { name, preference, right, announce } of CHECKS)
      try {
        if (!(await getPreferences()).notifications[preference]) continue
        const server = await findServer(serverUuid)
        if (server?.enabled !== 'true' || !storedRequestAccess(server.userPermissions)[right]) continue
        // Without permission nothing is read or saved, so the old fence remains and the changes
        // can still be announced once permission is given.
        if (await hasNotificationPermission()) await announce(server)
      } catch (error) {
        logger.warn(`[notifications] BookOrbit ${name} check failed: ${syncErrorMessage(error)}`)
      }
  })
