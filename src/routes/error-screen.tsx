import type { ErrorBoundaryProps } from 'expo-router'
import { Component } from 'react'
import { reportException } from '#app/core/crash-reports.ts'
import { logger } from '#app/core/logger.ts'
import { PageMessage } from '#app/ui/page-message.tsx'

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
      <PageMessage
        title="This page couldn't be shown"
        text={error.message}
        button={{ label: 'Try again', press: () => void retry(), testID: 'router_error_retry' }}
      />
    )
  }
}
