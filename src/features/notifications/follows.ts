import { db } from '#app/database/handles.ts'
import { seedBaselineAllBooks } from '#app/database/links/new-book-baseline.ts'
import { randomUUID } from '#app/platform/random.ts'
import { normalizeAuthorName, type NotificationFormat, parseNotificationFormat } from './follow-formats.ts'

/* Following a server or an author notifies the user of new books. Callers ask for the permission first. */

type Scope = 'server' | 'author'

export const listNotificationSubscriptions = () =>
  db.selectFrom('notificationSubscription').selectAll().orderBy('createdAt', 'desc').execute()

async function getRules(scope: Scope): Promise<Map<string, NotificationFormat>> {
  const rows = await db
    .selectFrom('notificationSubscription')
    .select(['ref', 'format'])
    .where('scope', '=', scope)
    .execute()
  return new Map(rows.map(({ ref, format }) => [ref, parseNotificationFormat(format)]))
}
export const getSubscribedServerRules = () => getRules('server')
/** Returns the rules by normalized author name. */
export const getSubscribedAuthorRules = () => getRules('author')
export const getSubscribedAuthorNames = async (): Promise<Set<string>> =>
  new Set((await getRules('author')).keys())

/** Returns undefined when the server isn't followed, and null when it is followed for any format. */
export const getServerSubscriptionFormat = async (serverUuid: string) =>
  (await getRules('server')).get(serverUuid)
export const getAuthorSubscriptionFormat = async (name: string) =>
  (await getRules('author')).get(normalizeAuthorName(name))

export const hasAnyNewBookSubscription = async (): Promise<boolean> =>
  (await db.selectFrom('notificationSubscription').select('uuid').limit(1).executeTakeFirst()) !== undefined

export async function setSubscriptionFormat(uuid: string, format: NotificationFormat): Promise<void> {
  await db.updateTable('notificationSubscription').set({ format }).where('uuid', '=', uuid).execute()
}

async function subscribe(scope: Scope, ref: string, label: string, format: NotificationFormat) {
  // Otherwise all books that arrived while nothing was followed would be announced at the next sync
  await seedBaselineAllBooks()
  await db
    .insertInto('notificationSubscription')
    .values({ uuid: randomUUID(), scope, ref, label, format })
    .onConflict((conflict) => conflict.columns(['scope', 'ref']).doUpdateSet({ format }))
    .execute()
}
export const subscribeToServer = (serverUuid: string, label: string, format: NotificationFormat = null) =>
  subscribe('server', serverUuid, label, format)
export const subscribeToAuthor = (name: string, format: NotificationFormat = null) =>
  subscribe('author', normalizeAuthorName(name), name.trim(), format)

async function unsubscribe(scope: Scope, ref: string) {
  await db.deleteFrom('notificationSubscription').where('scope', '=', scope).where('ref', '=', ref).execute()
}
export const unsubscribeFromServer = (serverUuid: string) => unsubscribe('server', serverUuid)
export const unsubscribeFromAuthor = (name: string) => unsubscribe('author', normalizeAuthorName(name))

export async function removeSubscriptionByUuid(uuid: string): Promise<void> {
  await db.deleteFrom('notificationSubscription').where('uuid', '=', uuid).execute()
}
