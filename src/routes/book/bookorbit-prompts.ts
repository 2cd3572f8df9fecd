import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { MissingFormatRequest } from '#app/features/library/format-rows.ts'
import { showAlert, showConfirmation } from '#app/platform/display/dialogs.ts'

type Kind = MissingFormatRequest['kind']

/** Returns the format that the book lacks. A readaloud contains both. */
export function missingFormatOf({
  ebook,
  audiobook,
  readaloud,
}: Pick<EntryBook, 'ebook' | 'audiobook' | 'readaloud'>): Kind | null {
  if (readaloud || !ebook === !audiobook) return null
  return ebook ? 'audiobook' : 'ebook'
}

/**
 * Asks the user before `send` requests the format from the server. Tells them when it was requested before, or the
 * request failed.
 */
export async function promptFormatRequest({
  kind,
  serverName,
  title,
  send,
  onFailure,
}: {
  kind: Kind
  serverName: string
  title: string
  send: () => Promise<{ joined: boolean }>
  /** Returns the message to show. */
  onFailure: (error: unknown) => string
}): Promise<void> {
  const confirmed = await showConfirmation(
    `Request the ${kind}?`,
    `${serverName} will look for the ${kind} of "${title}" and add it to this book when it arrives.`,
    'Request',
    { cancel: 'Not Now' },
  )
  if (!confirmed) return
  try {
    const { joined } = await send()
    if (joined)
      await showAlert(
        'Already requested',
        `Someone had already asked for this ${kind}. You've joined their request.`,
      )
  } catch (error) {
    await showAlert("Couldn't send the request", onFailure(error))
  }
}

/** Returns the note for the readaloud row when the server has the two formats as separate books. */
export const combineNote = (serverName: string | null | undefined, mayMerge: boolean): string =>
  `On ${serverName ?? 'BookOrbit'} the ebook and audiobook are two books. ${mayMerge ? 'Create combines them first' : 'A BookOrbit admin can merge them'}`
