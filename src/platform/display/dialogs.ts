/**
 * Questions that any part of the app may put to the reader: an effect awaits the answer as it would
 * any other call. They are shown one after the other by `ui/dialog-host.tsx`.
 */
export type DialogButton<T extends string = string> = {
  text: T
  /** "cancel" is also the answer of Escape and of a tap outside. */
  style?: 'cancel' | 'destructive'
  /** In an alert: stands out and has the focus, in place of the first button without a style. */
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
const listeners = new Set<() => void>()
const change = (next: readonly Dialog[]) => {
  waiting = next
  for (const tell of listeners) tell()
}
type Question = Dialog extends infer D ? (D extends Dialog ? Omit<D, 'id' | 'answer'> : never) : never
const ask = <Answer>(question: Question) =>
  new Promise<Answer>((resolve) => {
    const id = ++lastId
    const answer = (given: Answer) => {
      change(waiting.filter((other) => other.id !== id))
      resolve(given)
    }
    change([...waiting, { ...question, id, answer } as unknown as Dialog])
  })

/** The question that stands in front of the reader now. */
export const currentDialog = () => waiting[0]
/** Hears every change of `currentDialog`; gives the function that stops listening. */
export const onDialogChange = (listener: () => void) => {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/** Shows a message with its buttons; answers with the text of the button that was pressed. */
export const showAlert = <const T extends string = 'OK'>(
  title: string,
  message?: string,
  buttons: readonly DialogButton<T>[] = [{ text: 'OK' as T }],
) => ask<T>({ kind: 'alert', title, message, buttons })

/** Asks before something is done; answers whether the reader pressed `button`. */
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

/** Asks for a text; answers null when the reader cancels. */
export const showTextPrompt = (prompt: TextPrompt) => ask<string | null>({ kind: 'text-prompt', ...prompt })

/** Offers titled choices; answers with the text of the chosen one, or null when the reader cancels. */
export const showActionSheet = <const T extends string>(
  title: string,
  actions: readonly DialogButton<T>[],
  message?: string,
) => ask<T | null>({ kind: 'action-sheet', title, message, actions })
