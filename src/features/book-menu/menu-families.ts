import type { EntrySource } from '#app/database/entries/entry-books.ts'
import { listMenuName } from '#app/database/shelves/list-names.ts'
import { buildBookDownloadActionItems, getDownloadItemIcon } from '#app/features/library/action-model.ts'
import type { EntryFormatRow } from '#app/features/library/format-rows.ts'
import { FORMAT_WORD } from '#app/features/library/format-texts.ts'
import { sourceDisplayName } from '#app/features/library/source-names.ts'
import type { BookMenuInput, BookMenuItem } from './menu-types.ts'

const item = (
  actionKey: string,
  title: string,
  sfSymbol: string,
  rest: Partial<BookMenuItem> = {},
): BookMenuItem => ({
  actionKey,
  title,
  icon: { sfSymbol },
  ...rest,
})

export function buildListItems({ book, lists, tracker, surface }: BookMenuInput): BookMenuItem[] {
  const isFinished = book?.status?.name === 'Completed'
  const items = lists.map((list) => {
    const isMember = !!book?.lists.some(({ uuid }) => uuid === list.uuid)
    const base = item(`list:${list.uuid}`, listMenuName(list), 'bookmark', { isChecked: isMember })
    if (!isMember && isFinished && list.autoRemoveCompleted)
      return {
        ...base,
        icon: { sfSymbol: 'bookmark.slash', tint: 'muted' as const },
        subtitle: 'Removes finished books',
      }
    const shelf = tracker?.syncedLists[list.uuid]
    return shelf ? { ...base, subtitle: `${tracker.providerName}: ${shelf}` } : base
  })
  if (!tracker) return items
  for (const { role, title, listUuid } of tracker.states)
    if (!listUuid) items.push(item(`tracking:state:${role}`, `${title}…`, 'books.vertical'))
  if (surface === 'details' && tracker.listSync)
    items.push(item('tracking:settings', `${tracker.providerName} Lists…`, 'gearshape'))
  return items
}

function copyKind(copy: EntrySource): string {
  if (copy.readaloudDownloadStatus) return FORMAT_WORD.readaloud
  const held = (['ebook', 'audiobook'] as const).filter((format) => copy[`${format}DownloadStatus`])
  return held.map((format) => FORMAT_WORD[format]).join(' and ') || 'Book'
}

export function buildVersionItems({ book }: BookMenuInput): BookMenuItem[] {
  if (!book) return []
  const others = book.sources.filter((copy) => copy.bookUuid !== book.uuid)
  return [
    ...others.map((copy) =>
      item(`version:open@${copy.bookUuid}`, `Open ${copyKind(copy)}`, 'arrow.up.right.square', {
        subtitle: `From ${sourceDisplayName(copy)}`,
      }),
    ),
    item('version:link', 'Link Another Version…', 'link.badge.plus'),
    ...(others.length
      ? [item('version:unlink', 'Unlink from Group…', 'link.badge.minus', { isDestructive: true })]
      : []),
  ]
}

const entryDownloadActionKey = ({ format, holderUuid, action }: EntryFormatRow): string | null =>
  holderUuid && (action === 'download' || action === 'cancel' || action === 'remove')
    ? `download:${format}@${holderUuid}:${action}`
    : null

function entryRowItems(row: EntryFormatRow): BookMenuItem[] {
  const key = entryDownloadActionKey(row)
  if (!key) return []
  const word = FORMAT_WORD[row.format]
  if (row.action === 'download')
    return [item(key, `Download ${word}`, 'arrow.down.circle', { subtitle: `From ${row.sourceName}` })]
  return row.action === 'cancel'
    ? [item(key, `Cancel ${word} download`, 'xmark.circle', { isDestructive: true })]
    : [item(key, `Remove ${word}`, 'trash', { isDestructive: true })]
}

export function buildDownloadItems(input: BookMenuInput): BookMenuItem[] {
  // A book whose server is switched off has no rows, but its files are still here
  const items = input.entryRows?.length
    ? input.entryRows.flatMap(entryRowItems)
    : buildBookDownloadActionItems(input).map((own) =>
        item(
          `download:${own.format}`,
          own.label,
          getDownloadItemIcon(own),
          own.state === 'ready' ? {} : { isDestructive: true },
        ),
      )
  if (items.length || input.surface !== 'details') return items
  return [{ actionKey: 'downloads-unavailable', title: 'No formats available', isDisabled: true }]
}
