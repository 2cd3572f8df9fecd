import { updatePreference } from '#app/database/preferences.ts'
import { showConfirmation } from '#app/platform/display/dialogs.ts'

const MESSAGE =
  'Downloaded files are removed to free up space. Books from a server stay in your library and can be re-downloaded.'
const SIDELOADED =
  "Sideloaded books aren't backed up by a server, auto-deleting them removes them for good unless you've saved a copy elsewhere."

/**
 * Resolves to false when the user declines. Return that to the switch, which then flips back. Who agrees for a list hasn't
 * agreed for all finished books.
 */
export async function confirmEnableAutoDelete(
  hasSideloadedBooks: boolean,
  agreement: 'autoDeleteOnlyCopies' | 'autoDeleteListedImports',
  onConfirm: () => unknown,
): Promise<boolean> {
  const confirmed = await showConfirmation(
    'Turn on auto-delete?',
    hasSideloadedBooks ? `${MESSAGE}\n\n${SIDELOADED}` : MESSAGE,
    'Turn On',
  )
  if (!confirmed) return false
  if (hasSideloadedBooks) await updatePreference(agreement, true)
  await onConfirm()
  return true
}
