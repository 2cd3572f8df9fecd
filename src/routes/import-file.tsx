import { useLocalSearchParams, useRouter } from 'expo-router'
import { useEffect } from 'react'
import { openedContentUrls, openRouteGate } from '#app/features/import/opened-files.ts'
import { HOME_HREF } from '#app/features/navigation/landing-choice.ts'
import { PageMessage } from '#app/ui/page-message.tsx'
import { LaterScreen } from './later-screen.tsx'

/** Takes only files that reached the app in this run: a link on any page could lead here with the name of another. */
export function ImportFileRoute() {
  const { url } = useLocalSearchParams<{ url?: string }>()
  const router = useRouter()
  const file = url && openedContentUrls.exactFor(url)
  useEffect(() => {
    if (file) openRouteGate.arrived(file)
  }, [file])
  if (file) return <LaterScreen title="Import" />
  return (
    <PageMessage
      title="There is no file to import"
      text="Open the file with Lectern Voduro again."
      button={{ label: 'Go to Home', press: () => router.replace(HOME_HREF) }}
    />
  )
}
