import type { ReactNode } from 'react'
import { Pressable, type StyleProp, type TextStyle, View, type ViewStyle } from 'react-native'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'

type BookLinkProps = { bookUuid: string; style?: StyleProp<ViewStyle>; children: ReactNode }

function useOpenDetails(bookUuid: string) {
  const { tabPush } = useTabRouter()
  return () => tabPush(`book/${bookUuid}`)
}

/**
 * The press area of a card. It isn't an accessibility element itself, so that screen readers reach the links and
 * buttons in it.
 */
export const CardPressArea = ({ bookUuid, ...rest }: BookLinkProps) => (
  <Pressable
    testID="card-press-area"
    accessible={false}
    tabIndex={-1}
    onPress={useOpenDetails(bookUuid)}
    {...rest}
  />
)

/** `hiddenFromScreenReader` is for a poster that only repeats the link of the title beside it. */
export function CardDetailsLink({
  bookUuid,
  title,
  hiddenFromScreenReader = false,
  ...rest
}: BookLinkProps & { title: string; testID?: string; hiddenFromScreenReader?: boolean }) {
  const accessibility = hiddenFromScreenReader
    ? ({ 'aria-hidden': true, tabIndex: -1 } as const)
    : ({ role: 'link', accessibilityLabel: title, accessibilityHint: "Opens the book's details" } as const)
  return (
    <Pressable
      className="active:opacity-70"
      onPress={useOpenDetails(bookUuid)}
      {...accessibility}
      {...rest}
    />
  )
}

type AuthorLinksProps = {
  authors: readonly { uuid?: string | null; name: string }[]
  centered?: boolean
  className?: string
  style?: StyleProp<TextStyle>
  maxFontSizeMultiplier?: number
}

export function CardAuthorLinks({ authors, centered = false, ...textProps }: AuthorLinksProps) {
  const { tabPush } = useTabRouter()
  const named = authors.filter(({ name }) => name.trim())
  if (!named.length) return null
  return (
    <View
      testID="card-author-links"
      className={cn('flex-row flex-wrap gap-x-1', centered && 'justify-center')}
    >
      {named.map(({ uuid, name }, index) => {
        const label = (
          <Text key={name} {...textProps}>
            {index < named.length - 1 ? `${name},` : name}
          </Text>
        )
        if (!uuid) return label
        return (
          <Pressable
            key={uuid}
            testID={`card-author-${uuid}`}
            role="link"
            accessibilityLabel={`Author ${name}`}
            accessibilityHint="Opens the author's page"
            hitSlop={6}
            className="max-w-full active:opacity-60"
            onPress={() => tabPush(`author/${uuid}?name=${encodeURIComponent(name)}`)}
          >
            {label}
          </Pressable>
        )
      })}
    </View>
  )
}
