import { useRouter } from 'expo-router'
import { View } from 'react-native'
import { Button } from '#app/ui/button.tsx'
import { Text } from '#app/ui/text.tsx'

/** For a page that the app will have and doesn't have yet. */
export function LaterScreen({ title, first }: { title: string; first: boolean }) {
  const router = useRouter()
  const back = () => (router.canGoBack() ? router.back() : router.replace('/home'))
  return (
    <View className="bg-background flex-1 items-center justify-center gap-4 p-6">
      <Text variant="h3" className="text-center">
        {title}
      </Text>
      <Text variant="muted" className="text-center">
        This page isn’t in the app yet.
      </Text>
      {!first && (
        <Button variant="secondary" onPress={back}>
          <Text>Go back</Text>
        </Button>
      )}
    </View>
  )
}
