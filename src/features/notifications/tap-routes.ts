import { isRecord } from '#app/lib/json/is-record.ts'
import type { NotificationType } from './local-notifications.ts'

const textOf = (value: unknown) => (typeof value === 'string' && value ? value : null)

type Data = Record<string, unknown>
const page = (path: string, uuid: unknown) => textOf(uuid) && `${path}/${textOf(uuid)}`
const bookPage = ({ bookUuid }: Data) => page('/book', bookUuid)

/** What a tap on each kind of notification opens. Null: the current page stays. */
const routes: Record<NotificationType, (data: Data) => string | null> = {
  newBook: bookPage,
  readaloudReady: bookPage,
  serials: ({ route }) => textOf(route),
  bookOrbitRequests: ({ serverUuid }) => page('/library/bookorbit-requests-admin', serverUuid),
  bookOrbitMyRequests: (data) => bookPage(data) ?? page('/library/bookorbit-requests', data.serverUuid),
  reminder: () => null,
}

/** Returns the page that a notification's data names, or null to stay on the current page. */
export const notificationRoute = (data: unknown): string | null =>
  isRecord(data) && typeof data.type === 'string' && Object.hasOwn(routes, data.type)
    ? routes[data.type as NotificationType](data)
    : null
