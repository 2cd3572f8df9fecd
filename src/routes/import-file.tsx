import { Redirect, useLocalSearchParams, useRouter } from 'expo-router'
import { useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { ActivityIndicator, View } from 'react-native'
import { logger } from '#app/core/logging/logger.ts'
import { importOpenedFile } from '#app/features/import/import-opened-file.ts'
import { getImportProgress, subscribeImportProgress } from '#app/features/import/import-progress.ts'
import { openedContentGuard, openedContentUrls, openRouteGate } from '#app/features/import/opened-files.ts'
import { HOME_HREF } from '#app/features/navigation/landing-choice.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import { PageMessage } from '#app/ui/messages/page-message.tsx'
import { ProgressBar } from '#app/ui/messages/progress-bar.tsx'
import { Text } from '#app/ui/text/text.tsx'

/** The import closes this screen: it opens the book, or goes back after a failure. */
function ImportingFile({ url }: { url: string }) {
  const router = useRouter()
  const dispatch = useAppDispatch()
  const [name, setName] = useState<string | null>(null)
  const progress = useSyncExternalStore(subscribeImportProgress, getImportProgress)
  const started = useRef(false)

  useEffect(() => {
    const release = openedContentGuard.claim(url)
    openRouteGate.arrived(url)
    if (!release) {
      logger.warn('[import-file] that file is already importing; going back')
      if (router.canGoBack()) router.back()
      return undefined
    }
    if (!started.current)
      void importOpenedFile(url, dispatch, {
        onName: setName,
        onLeave: (route) => router.replace(route),
      })
    started.current = true
    return release
  }, [url, dispatch, router])

  const percent = progress?.percent ?? 0
  const isAdding = progress?.stage === 'parse' || progress?.stage === 'db'
  return (
    <View aria-live="polite" className="bg-background flex-1 items-center justify-center gap-4 p-8">
      {isAdding && <ActivityIndicator aria-hidden size="large" />}
      <Text variant="h4">{isAdding ? 'Adding to your library…' : `Importing… ${percent}%`}</Text>
      {!isAdding && (
        <View className="w-full max-w-80">
          <ProgressBar progress={percent} accessibilityLabel="Import progress" />
        </View>
      )}
      {name && (
        <Text variant="muted" className="text-center">
          {name}
        </Text>
      )}
      <Text variant="muted" className="text-center text-sm">
        Large books can take a minute. It will open when it’s ready.
      </Text>
    </View>
  )
}

/**
 * Imports only files that were passed to the app in this run, because a link on any web page could lead here with the
 * name of another file.
 */
export function ImportFileRoute() {
  const { url } = useLocalSearchParams<{ url?: string }>()
  const router = useRouter()
  if (!url) return <Redirect href="/" />
  const file = openedContentUrls.exactFor(url)
  if (file) return <ImportingFile key={file} url={file} />
  return (
    <PageMessage
      title="There is no file to import"
      text="Open the file with Lectern Voduro again."
      button={{ label: 'Go to Home', press: () => router.replace(HOME_HREF) }}
    />
  )
}
