import { isRecord } from '#app/lib/is-record.ts'

const textOf = (value: unknown) => (typeof value === 'string' && value ? value : null)

/** Returns the page that a notification's data names, or null to stay on the current page. */
export function notificationRoute(data: unknown): string | null {
  if (!isRecord(data)) return null
  const page = (path: string, uuid: unknown) => textOf(uuid) && `${path}/${textOf(uuid)}`
  switch (data.type) {
    case 'serials':
      return textOf(data.route)
    case 'bookOrbitRequests':
      return page('/library/bookorbit-requests-admin', data.serverUuid)
    case 'bookOrbitMyRequests':
      return page('/book', data.bookUuid) ?? page('/library/bookorbit-requests', data.serverUuid)
    case 'newBook':
    case 'readaloudReady':
      return page('/book', data.bookUuid)
    default:
      return null
  }
}
