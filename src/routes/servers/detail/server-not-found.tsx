import { ActivityIndicator, View } from 'react-native'
import { Text } from '#app/ui/text/text.tsx'

export const ServerNotFound = ({ isLoading }: { isLoading: boolean }) => (
  <View className="bg-background flex-1 items-center justify-center gap-3 p-6">
    {isLoading && <ActivityIndicator aria-hidden />}
    <Text variant="muted">{isLoading ? 'Loading server…' : 'Server not found.'}</Text>
  </View>
)
