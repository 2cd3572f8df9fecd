import { setSavedBackupPassphrase, syncPassphraseUp } from '#app/features/icloud-sync/passphrase.ts'
import { showConfirmation, showTextPrompt } from '#app/platform/display/dialogs.ts'

/** Returns null when cancelled. */
export const promptPassphrase = (title: string, message: string): Promise<string | null> =>
  showTextPrompt({ title, message, hidden: true })

export const confirmLoginAddresses = (origins: string[]): Promise<boolean> =>
  showConfirmation(
    'Send Logins There?',
    `This backup is from an earlier version, which didn't note where its server logins belong. Are these your servers?\n\n${origins.join('\n')}`,
    'Send Logins',
    { cancel: 'Sign In Myself' },
  )

export async function savePassphrase(passphrase: string): Promise<void> {
  await setSavedBackupPassphrase(passphrase)
  void syncPassphraseUp()
}
