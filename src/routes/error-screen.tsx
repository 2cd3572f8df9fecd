import type { ErrorBoundaryProps } from 'expo-router'
import { Component } from 'react'
import { View } from 'react-native'
import { reportException } from '#app/core/crash-reports.ts'
import { logger } from '#app/core/logger.ts'
import { Button } from '#app/ui/button.tsx'
import { Text } from '#app/ui/text.tsx'

/** In place of a screen that failed to draw. The others go on. */
export class ErrorScreen extends Component<ErrorBoundaryProps> {
  override componentDidMount() {
    const { error } = this.props
    logger.error(`[render] ${error.stack ?? error.message}`)
    reportException(error)
  }
  override render() {
    const { error, retry } = this.props
    return (
      <View className="bg-background flex-1 items-center justify-center gap-4 p-6">
        <Text variant="h4" role="heading" className="text-center">
          This page couldn't be shown
        </Text>
        <Text variant="muted" numberOfLines={6} selectable className="max-w-120 text-center text-sm">
          {error.message}
        </Text>
        <Button variant="secondary" testID="router_error_retry" onPress={() => void retry()}>
          <Text>Try again</Text>
        </Button>
      </View>
    )
  }
}
