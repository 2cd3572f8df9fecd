import type { BookFormat } from '#app/database/schema.ts'
import type { ContinueSnapshot } from './continue-snapshot.ts'

/** An entry in the menu of the app's icon. */
export type QuickAction = { id: string; title: string; subtitle?: string; icon: string; href: string }

const listenHref = (uuid: string, format: BookFormat): string =>
  `/listen/${uuid}?autoPlay=true&format=${format}`
const readHref = (uuid: string, format: BookFormat): string => `/read/${uuid}?format=${format}`

export function buildContinueQuickActions({
  listen: [heard],
  read: [read],
}: Pick<ContinueSnapshot, 'listen' | 'read'>): QuickAction[] {
  const actions: QuickAction[] = [{ id: 'search', title: 'Search', icon: 'search', href: '/home' }]
  if (read)
    actions.unshift({
      id: 'continue-reading',
      title: 'Continue Reading',
      subtitle: read.title,
      icon: 'symbol:book',
      href: readHref(read.uuid, read.format),
    })
  if (heard)
    actions.unshift({
      id: 'continue-listening',
      title: 'Continue Listening',
      subtitle: heard.title,
      icon: 'symbol:headphones',
      href: listenHref(heard.uuid, heard.format),
    })
  return actions
}
