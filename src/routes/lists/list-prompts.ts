import { LIST_SHORT_NAME_MAX_LENGTH } from '#app/database/shelves/list-names.ts'
import type { ListSettings, ReadingListRow } from '#app/database/shelves/reading-lists.ts'
import { showConfirmation, showTextPrompt } from '#app/platform/display/dialogs.ts'

export type ListPatch = ListSettings & { name?: string }

/** Resolves to null when there is nothing to write. */
export async function askForName({ name, shortName }: ReadingListRow): Promise<ListPatch | null> {
  const answer = await showTextPrompt({
    title: 'Rename List',
    message: shortName
      ? `Renaming also clears the short name ("${shortName}") so menus follow the new name.`
      : undefined,
    value: name,
    confirm: 'Save',
  })
  const newName = answer?.trim()
  return newName ? { name: newName, ...(shortName && { shortName: null }) } : null
}

export async function askForShortName(list: ReadingListRow): Promise<ListPatch | null> {
  const shortName = await showTextPrompt({
    title: 'Short Name',
    message: `Shown only in context menus (max ${LIST_SHORT_NAME_MAX_LENGTH} characters). Leave blank to use the full name.`,
    value: list.shortName ?? '',
    confirm: 'Save',
  })
  return shortName === null ? null : { shortName }
}

export async function confirmRemoveFinished(count: number): Promise<boolean> {
  if (!count) return true
  const [onList, stay] =
    count === 1 ? ['book on this list is', 'book stays'] : ['books on this list are', 'books stay']
  return showConfirmation(
    'Remove finished books?',
    `${count} ${onList} already finished and will be removed from it now. Your ${stay} in your library.`,
    'Turn On',
  )
}

export async function confirmDeleteList(name: string, syncedWith?: string): Promise<boolean> {
  const sync = syncedWith ? ` It stops syncing with ${syncedWith}, and nothing on ${syncedWith} changes.` : ''
  return showConfirmation(
    'Delete List',
    `Delete “${name}”? Books stay in your library; only the list is removed.${sync}`,
    'Delete',
    { destructive: true },
  )
}
