import { getLists } from '#app/database/shelves/reading-lists.ts'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import {
  useSignInToReadingProviderMutation,
  useUpdateReadingAccountOptionsMutation,
} from '#app/features/reading-accounts/endpoints.ts'
import { adoptListsByName } from '#app/features/reading-accounts/mapped-lists.ts'
import type { ReadingAccount } from '#app/features/reading-accounts/queries.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { getReadingProvider } from '#app/services/hardcover/reading-provider.ts'

/** Asks once per account whether lists should be synced with the provider's shelves. */
function useListSetupPrompt() {
  const [updateOptions] = useUpdateReadingAccountOptionsMutation()
  const { tabPush } = useTabRouter()
  return async ({ uuid, provider, options }: ReadingAccount) => {
    if (options.listSetupDone) return
    const name = getReadingProvider(provider)?.name ?? 'Hardcover'
    const answer = await showAlert(
      `Sync lists with ${name}?`,
      `Your lists can stand for ${name}'s Want to Read, Paused and Did Not Finish, so adding a book to one updates ${name} too. You can change this any time in Settings › Servers & Sources › ${name}.`,
      [{ text: 'Use My Lists' }, { text: 'Choose Lists' }, { text: "Don't Sync Lists" }],
    )
    const adopted = answer === 'Use My Lists' && {
      listMappings: adoptListsByName(options.listMappings, await getLists().catch(() => [])),
    }
    await updateOptions({
      uuid,
      patch: { listSync: answer !== "Don't Sync Lists", listSetupDone: true, ...adopted },
    })
    if (answer === 'Choose Lists') tabPush(`settings/reading-accounts/${uuid}`)
  }
}

/** `signingInTo` is the id of the provider whose sign-in is running. A failure is shown under `failureTitle`. */
export function useReadingSignIn(failureTitle: string) {
  const [start, { isLoading, originalArgs }] = useSignInToReadingProviderMutation()
  const prompt = useListSetupPrompt()
  async function signIn(provider: string) {
    const { data: result } = await start({ provider })
    if (!result) await showAlert(failureTitle, 'Please try again.')
    else if (result.kind === 'failed') await showAlert(failureTitle, result.message)
    else if (result.kind === 'linked') await prompt(result.account)
  }
  return { signIn, signingInTo: isLoading ? originalArgs?.provider : undefined }
}
