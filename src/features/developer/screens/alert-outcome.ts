import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'

/** Runs a tool, and shows the text that it returns or its error. */
export function alertOutcome(titles: { done: string; failed: string }, run: () => Promise<string>): void {
  void run().then(
    (text) => showAlert(titles.done, text),
    (error: unknown) => showAlert(titles.failed, syncErrorMessage(error)),
  )
}
