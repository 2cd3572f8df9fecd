import { useEffect, useRef, useState } from 'react'
import { View } from 'react-native'
import { randomUUID } from '#app/platform/random.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { Input } from '#app/ui/controls/text-input.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { BUG_REPORT_DISCLOSURE, BUG_REPORT_MAX_LENGTH, submitBugReport } from './bug-report.ts'

export function ReportBugScreen() {
  const [text, setText] = useState('')
  const [phase, setPhase] = useState<'writing' | 'sending' | 'accepted'>('writing')
  const [error, setError] = useState<string>()
  const request = useRef<AbortController>(undefined)
  // The same description keeps its id, so that a report that arrived isn't counted twice after a retry
  const lastSent = useRef<{ description: string; eventId: string }>(undefined)
  useEffect(() => () => request.current?.abort(), [])

  async function send() {
    if (request.current) return
    const description = text.trim()
    if (!description) return setError('Describe what happened before sending.')
    if (lastSent.current?.description !== description)
      lastSent.current = { description, eventId: randomUUID().replaceAll('-', '') }
    request.current = new AbortController()
    setPhase('sending')
    setError(undefined)
    try {
      await submitBugReport(description, lastSent.current.eventId, { signal: request.current.signal })
      setPhase('accepted')
    } catch (failure) {
      request.current = undefined
      setError(
        (failure instanceof Error && failure.message) || 'Could not confirm delivery. Please try again.',
      )
      setPhase('writing')
    }
  }

  const sending = phase === 'sending'
  return (
    <SettingsScreen keyboardShouldPersistTaps="handled" automaticallyAdjustKeyboardInsets>
      {phase === 'accepted' ? (
        <ListSection header="Report accepted">
          <Text role="status" className="p-4">
            Thank you. Sentry accepted your bug report.
          </Text>
        </ListSection>
      ) : (
        <>
          <ListSection header="What happened?" footer={BUG_REPORT_DISCLOSURE}>
            <View className="p-3">
              <Input
                multiline
                numberOfLines={8}
                className="min-h-48"
                value={text}
                onChangeText={setText}
                maxLength={BUG_REPORT_MAX_LENGTH}
                readOnly={sending}
                placeholder="What happened, what did you expect, and how can we reproduce it?"
                accessibilityLabel="Bug description"
                testID="bug-description"
              />
            </View>
          </ListSection>
          {error && (
            <Text role="alert" className="text-destructive mb-4 px-5 text-sm">
              {error}
            </Text>
          )}
          <Button
            testID="send-bug-report"
            accessibilityLabel="Send bug report"
            disabled={sending || !text.trim()}
            onPress={() => void send()}
          >
            <Text>{sending ? 'Sending…' : 'Send bug report'}</Text>
          </Button>
        </>
      )}
    </SettingsScreen>
  )
}
