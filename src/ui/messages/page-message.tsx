import type { ReactNode } from 'react'
import { View } from 'react-native'
import { Button } from '#app/ui/controls/button.tsx'
import { Text } from '#app/ui/text/text.tsx'

/** A page that only shows a message and a button to continue. */
export const PageMessage = ({
  title,
  text,
  button,
  children,
}: {
  title: string
  text?: string
  button?: { label: string; press: () => void; disabled?: boolean; testID?: string }
  /** Further buttons, below the first. */
  children?: ReactNode
}) => (
  <View className="bg-background flex-1 items-center justify-center gap-4 p-6">
    <Text role="heading" aria-level={1} variant="h4" className="text-center">
      {title}
    </Text>
    {text && (
      // A text with a maximum number of lines has no width of its own
      <View className="max-w-120">
        <Text variant="muted" selectable numberOfLines={8} className="text-center text-sm">
          {text}
        </Text>
      </View>
    )}
    {button && (
      <Button variant="secondary" testID={button.testID} disabled={button.disabled} onPress={button.press}>
        <Text>{button.label}</Text>
      </Button>
    )}
    {children}
  </View>
)
