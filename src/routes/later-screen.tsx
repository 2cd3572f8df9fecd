import { useRouter } from 'expo-router'
import { PageMessage } from '#app/ui/page-message.tsx'

/** For a page that the app will have and doesn't have yet. */
export function LaterScreen({ title, first = false }: { title: string; first?: boolean }) {
  const router = useRouter()
  const press = () => (router.canGoBack() ? router.back() : router.replace('/home'))
  return (
    <PageMessage
      title={title}
      text="This page isn’t in the app yet."
      button={first ? undefined : { label: 'Go back', press }}
    />
  )
}
