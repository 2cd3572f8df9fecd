import {
  useEffect,
  useEffectEvent,
  useId,
  useRef,
  useState,
  useSyncExternalStore,
  type ReactNode,
} from 'react'
import { Modal, Platform, ScrollView, View, type HostInstance } from 'react-native'
import {
  currentDialog,
  onDialogChange,
  type Dialog,
  type DialogButton,
} from '#app/platform/display/dialogs.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { Input, PasswordInput } from '#app/ui/controls/text-input.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { Backdrop } from './backdrop.tsx'
import { useFocusReturn } from './focus-return.ts'

type Of<Kind extends Dialog['kind']> = Extract<Dialog, { kind: Kind }>

/** Shows the dialogs that the app opens with `platform/display/dialogs.ts`, one after another. */
export function DialogHost() {
  const dialog = useSyncExternalStore(onDialogChange, currentDialog)
  return (
    dialog && (
      <FocusReturn>
        <Question key={dialog.id} {...dialog} />
      </FocusReturn>
    )
  )
}

function Question(dialog: Dialog) {
  if (dialog.kind === 'alert') return <Alert {...dialog} />
  if (dialog.kind === 'text-prompt') return <TextPrompt {...dialog} />
  return <ActionSheet {...dialog} />
}

/** Returns the focus to its previous element after the last dialog has closed. */
function FocusReturn({ children }: { children: ReactNode }) {
  useFocusReturn()
  return children
}

function Alert({ title, message, buttons, answer }: Of<'alert'>) {
  const way =
    buttons.find((button) => button.style === 'cancel') ?? (buttons.length === 1 ? buttons[0] : undefined)
  // Enter must never delete anything
  const harmless = buttons.filter((button) => !button.style)
  const safe = harmless.find((button) => button.isPreferred) ?? harmless[0] ?? way
  const beside = buttons.length <= 2
  return (
    <Frame title={title} message={message} onClose={() => way && answer(way.text)}>
      <View className={cn('gap-2', beside && 'flex-row flex-wrap')}>
        {(beside ? cancelFirst(buttons) : cancelLast(buttons)).map((button) => (
          <Choice
            key={button.text}
            button={button.style || button === safe ? button : { text: button.text, style: 'plain' }}
            focused={button === safe}
            className={beside ? besideAnother : undefined}
            onPress={() => answer(button.text)}
          />
        ))}
      </View>
    </Frame>
  )
}

function TextPrompt({
  title,
  message,
  value = '',
  placeholder,
  hidden,
  keyboard = 'default',
  confirm = 'OK',
  answer,
}: Of<'text-prompt'>) {
  const [text, setText] = useState(value)
  const Field = hidden ? PasswordInput : Input
  return (
    <Frame title={title} message={message} onClose={() => answer(null)}>
      <Field
        autoFocus
        selectTextOnFocus
        value={text}
        onChangeText={setText}
        onSubmitEditing={() => answer(text)}
        placeholder={placeholder}
        accessibilityLabel={title}
        keyboardType={keyboard}
        {...(!hidden && {
          autoCapitalize: keyboard === 'default' ? 'sentences' : 'none',
          autoCorrect: keyboard === 'default',
        })}
      />
      <View className="flex-row flex-wrap gap-2">
        <Choice
          button={{ text: 'Cancel', style: 'cancel' }}
          className={besideAnother}
          onPress={() => answer(null)}
        />
        <Choice button={{ text: confirm }} className={besideAnother} onPress={() => answer(text)} />
      </View>
    </Frame>
  )
}

function ActionSheet({ title, message, actions, answer }: Of<'action-sheet'>) {
  const offersCancel = actions.some((action) => action.style === 'cancel')
  const choices = offersCancel ? actions : [...actions, { text: 'Cancel', style: 'cancel' } as const]
  return (
    <Frame title={title} message={message} onClose={() => answer(null)} fromBottom>
      <View className="gap-2">
        {cancelLast(choices).map((action, index) => (
          <Choice
            key={action.text}
            button={action.style ? action : { text: action.text, style: 'plain' }}
            focused={index === 0}
            onPress={() => answer(action.style === 'cancel' ? null : action.text)}
          />
        ))}
      </View>
    </Frame>
  )
}

const isCancel = (button: DialogButton) => button.style === 'cancel'
const cancelFirst = (buttons: readonly DialogButton[]) => [
  ...buttons.filter(isCancel),
  ...buttons.filter((button) => !isCancel(button)),
]
const cancelLast = (buttons: readonly DialogButton[]) => [
  ...buttons.filter((button) => !isCancel(button)),
  ...buttons.filter(isCancel),
]

/** Two equally wide buttons, or below each other if large text needs more room. */
const besideAnother = 'min-w-fit grow basis-5/12'
const variants = { cancel: 'secondary', destructive: 'destructive', plain: 'outline' } as const

function Choice({
  button,
  focused = false,
  className,
  onPress,
}: {
  button: { text: string; style?: keyof typeof variants }
  focused?: boolean
  className?: string
  onPress: () => void
}) {
  const self = useRef<HostInstance>(null)
  useEffect(() => {
    if (focused) self.current?.focus()
  }, [focused])
  return (
    <Button
      ref={self}
      size="flex"
      variant={button.style ? variants[button.style] : 'default'}
      className={className}
      onPress={onPress}
    >
      <Text className="text-center text-base">{button.text}</Text>
    </Button>
  )
}

const closedByBack = new Set<() => void>()
if (Platform.OS === 'web') {
  /**
   * The router navigates with this function, and the browser follows later. The browser's Back button doesn't call it.
   */
  const go = history.go.bind(history)
  let ownSteps = 0
  history.go = (steps) => {
    ownSteps++
    go(steps)
  }
  window.addEventListener('popstate', () => {
    if (ownSteps) ownSteps--
    else for (const close of closedByBack) close()
  })
}

/**
 * Closes the dialog when the user presses the browser's Back button, which leaves the page that the dialog was about.
 * Navigation by the app doesn't close it.
 */
function useClosingByBack(close: () => void) {
  const follow = useEffectEvent(close)
  useEffect(() => {
    const onBack = () => follow()
    closedByBack.add(onBack)
    return () => void closedByBack.delete(onBack)
  }, [])
}

function Frame({
  title,
  message,
  onClose,
  fromBottom = false,
  children,
}: {
  title: string
  message?: string
  onClose: () => void
  /** For a list of choices, which may be higher than the window: they scroll with the title. */
  fromBottom?: boolean
  children: ReactNode
}) {
  useClosingByBack(onClose)
  const messageId = useId()
  const heading = (
    <View className="gap-1.5">
      <Text accessibilityRole="header" className="text-center text-lg font-semibold">
        {title}
      </Text>
      {!!message && (
        <Text id={messageId} variant="muted" className="text-center text-sm">
          {message}
        </Text>
      )}
    </View>
  )
  return (
    // An animated Modal gets no key events until its animation has ended
    <Modal
      visible
      transparent
      animationType="none"
      onRequestClose={onClose}
      aria-label={title}
      {...(message && ({ 'aria-describedby': messageId } as object))}
    >
      <View
        className={cn(
          'flex-1 items-center justify-center p-4 transition-opacity duration-150 starting:opacity-0',
          fromBottom && 'justify-end sm:justify-center',
        )}
      >
        <Backdrop onPress={onClose} className="bg-black/45" />
        <View className="bg-background dark:bg-card max-h-full w-full max-w-85 overflow-hidden rounded-3xl shadow-xl">
          {fromBottom ? (
            <ScrollView className="shrink grow-0" contentContainerClassName="gap-5 p-5">
              {heading}
              {children}
            </ScrollView>
          ) : (
            // A long message scrolls above the buttons. Many buttons in a low window leave it one line, and scroll too
            <View className="min-h-0 shrink gap-5 overflow-y-auto p-5">
              <ScrollView className="min-h-7 shrink grow-0">{heading}</ScrollView>
              {children}
            </View>
          )}
        </View>
      </View>
    </Modal>
  )
}
