import { createListeners } from '#app/lib/async/listeners.ts'
import { createKeyedSingleFlight } from '#app/lib/async/single-flight.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'

/**
 * Dialogs that any part of the app can show and await. They appear one after the other, drawn by
 * `ui/sheets/dialog-host.tsx`.
 */
export type DialogButton<T extends string = string> = {
  text: T
  /** "cancel" is also the answer of Escape and of a tap outside. */
  style?: 'cancel' | 'destructive'
  /** In an alert, this button is highlighted and has the focus, instead of the first one without a style. */
  isPreferred?: boolean
}
export type TextPrompt = {
  title: string
  message?: string
  /** The text that the field starts with. */
  value?: string
  placeholder?: string
  /** Shows dots in place of the characters. */
  hidden?: boolean
  keyboard?: 'default' | 'url' | 'email-address' | 'numeric'
  /** The button that accepts the text; "OK" unless given. */
  confirm?: string
}
export type Dialog = { id: number } & (
  | {
      kind: 'alert'
      title: string
      message?: string
      buttons: readonly DialogButton[]
      answer: (text: string) => void
    }
  | ({ kind: 'text-prompt'; answer: (text: string | null) => void } & TextPrompt)
  | {
      kind: 'action-sheet'
      title: string
      message?: string
      actions: readonly DialogButton[]
      answer: (text: string | null) => void
    }
)

let waiting: readonly Dialog[] = []
let lastId = 0
const listeners = createListeners()
const setWaiting = (next: readonly Dialog[]) => {
  waiting = next
  listeners.call()
}
type Question = Dialog extends infer D ? (D extends Dialog ? Omit<D, 'id' | 'answer'> : never) : never
const showDialog = <Answer>(question: Question) =>
  new Promise<Answer>((resolve) => {
    const id = ++lastId
    const answer = (given: Answer) => {
      setWaiting(waiting.filter((other) => other.id !== id))
      resolve(given)
    }
    setWaiting([...waiting, { ...question, id, answer } as unknown as Dialog])
  })

/** The dialog that is shown now. */
export const currentDialog = () => waiting[0]
/** Calls the listener when `currentDialog` changes. Returns the function that stops listening. */
export const onDialogChange = listeners.add

/** Each download of a list can end with the same message, which is shown once. */
const messages = createKeyedSingleFlight<string>()
/** Shows a message with buttons. Resolves to the text of the one that was pressed. */
export function showAlert<const T extends string = 'OK'>(
  title: string,
  message?: string,
  buttons: readonly DialogButton<T>[] = [{ text: 'OK' as T }],
): Promise<T> {
  const show = () => showDialog<T>({ kind: 'alert', title, message, buttons })
  return buttons.length > 1 ? show() : (messages(`${title}\n${message}`, show) as Promise<T>)
}

/** Returns a handler for a failure, which shows the reason in an alert. */
export const alertFailure =
  (title: string) =>
  (error: unknown): void =>
    void showAlert(title, syncErrorMessage(error))

/** Asks for confirmation. Resolves to whether `button` was pressed. */
export const showConfirmation = async (
  title: string,
  message: string | undefined,
  button: string,
  { destructive, cancel = 'Cancel' }: { destructive?: boolean; cancel?: string } = {},
): Promise<boolean> =>
  (await showAlert(title, message, [
    { text: cancel, style: 'cancel' },
    { text: button, style: destructive ? 'destructive' : undefined },
  ])) === button

/** Asks for a text. Resolves to null when the user cancels. */
export const showTextPrompt = (prompt: TextPrompt) =>
  showDialog<string | null>({ kind: 'text-prompt', ...prompt })

/** Offers choices under a title. Resolves to the text of the chosen one, or to null when the user cancels. */
export const showActionSheet = <const T extends string>(title: string, actions: readonly DialogButton<T>[]) =>
  showDialog<T | null>({ kind: 'action-sheet', title, actions })
