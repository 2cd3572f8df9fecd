import { useNavigationContainerRef } from 'expo-router'
import { useEffect } from 'react'
import { DRAWN_BY_BROWSER } from '#app/platform/system.ts'
import { nameOf } from '#app/routes/route.ts'

const appName = 'Lectern Voduro'
type Container = ReturnType<typeof useNavigationContainerRef>

/** Names the browser's tab after the screen in front. */
function showPageTitle(container: Container) {
  if (!DRAWN_BY_BROWSER) return
  const route = container.getCurrentRoute() as { name: string } | undefined
  const { title } = (container.getCurrentOptions() ?? {}) as { title?: string }
  document.title = route ? `${title || nameOf(route.name)} – ${appName}` : appName
}

export function usePageTitle(): void {
  const container = useNavigationContainerRef()
  useEffect(() => {
    showPageTitle(container)
    return container.addListener('state', () => showPageTitle(container))
  }, [container])
}

/** Updates the title after each render of a component that may change the screen's title. */
export function usePageTitleAgain(): void {
  const container = useNavigationContainerRef()
  useEffect(() => {
    // The container gets a screen's options after the screen has rendered
    const timer = setTimeout(showPageTitle, 0, container)
    return () => clearTimeout(timer)
  })
}
