import { Redirect, useLocalSearchParams, useNavigation, useRouter } from 'expo-router'
import { useEffect, useRef } from 'react'
import { isShareableServer } from '#app/database/servers/provider-facts.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { useAppSelector } from '#app/store/hooks.ts'

/** Opens a page from outside the tabs inside the home tab, which gives it a tab bar and a way back. */
function HomeTabForward({ route }: { route: string }) {
  const params = useLocalSearchParams()
  const navigation = useNavigation()
  const router = useRouter()
  const forwarded = useRef(false)
  useEffect(() => {
    if (!params.uuid || forwarded.current) return
    forwarded.current = true
    const page = { pathname: `/home/${route}/[uuid]`, params }
    const pages = navigation.getState()?.routes ?? []
    // Only this page closes by itself: one between it and the tabs may have unsaved changes, and stay
    if (pages.length > 1) navigation.goBack()
    setTimeout(() => (pages.length > 2 ? router.dismissTo(page) : router.push(page, { withAnchor: true })))
  })
  return null
}
export const RootAuthorForward = () => <HomeTabForward route="author" />
export const RootBookForward = () => <HomeTabForward route="book" />
export const RootNarratorForward = () => <HomeTabForward route="narrator" />
export const RootSeriesForward = () => <HomeTabForward route="series" />
export const RootTagForward = () => <HomeTabForward route="tag" />

const first = (given: string | string[] | undefined) => (Array.isArray(given) ? given[0] : given)

/** Opens the form that adds a shared server, with its values filled in. */
export function AddServerRoute() {
  const params = useLocalSearchParams()
  const [provider, url, name] = [first(params.provider), first(params.url), first(params.name)]
  const usable = Boolean(url && provider && isShareableServer(provider))
  useEffect(() => {
    if (!usable)
      void showAlert(
        "Can't add this server",
        "This shared link is missing a server address or is for a provider that can't be added from a link.",
      )
  }, [usable])
  const form = { pathname: '/home/server', params: { provider, url, ...(name && { name }) } }
  return <Redirect href={usable ? form : '/'} />
}

/** A notification without a book is about the one that is playing. */
export function NotificationClickRedirect() {
  const uuid = useAppSelector((state) => state.playback.currentlyPlayingBookUuid)
  const format = useAppSelector((state) => state.playback.currentlyPlayingFormat)
  return <Redirect href={uuid ? { pathname: '/listen/[uuid]', params: { uuid, format } } : '/'} />
}
