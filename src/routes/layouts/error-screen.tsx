import { useCanGoBack, useRouter, type ErrorBoundaryProps } from 'expo-router'
import { useEffect } from 'react'
import { logger } from '#app/core/logging/logger.ts'
import { reportException } from '#app/core/reporting/crash-reports.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { PageMessage } from '#app/ui/messages/page-message.tsx'
import { Text } from '#app/ui/text/text.tsx'

/** Replaces a screen that failed to render. The others keep working. */
export function ErrorScreen({ error, retry }: ErrorBoundaryProps) {
  const router = useRouter()
  const canGoBack = useCanGoBack()
  useEffect(() => {
    logger.error(`[render] ${error.stack ?? error.message}`)
    reportException(error)
  }, [error])
  return (
    <PageMessage
      title="This page couldn't be shown"
      text={error.message}
      button={{ label: 'Try again', press: () => void retry(), testID: 'router_error_retry' }}
    >
      {/* the page may cover everything, without a header */}
      {canGoBack && (
        <Button variant="ghost" onPress={() => router.back()}>
          <Text>Go back</Text>
        </Button>
      )}
    </PageMessage>
  )
}
