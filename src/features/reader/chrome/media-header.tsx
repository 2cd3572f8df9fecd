import { type ReactNode, createContext, useContext, useEffect, useMemo, useState } from 'react'
import { MediaBar, type MediaHeaderItems } from '#app/ui/layout/media-bars.tsx'

type HeaderHost = {
  register: (key: string, items: MediaHeaderItems | null) => void
  setDismissing: (dismissing: boolean) => void
}
const HostContext = createContext<HeaderHost | null>(null)

/** The one header of the media screen. It shows the buttons of the pane in front, and none during a drag. */
export function MediaHeaderHost({ children }: { children: ReactNode }) {
  const [entries, setEntries] = useState<Record<string, MediaHeaderItems | null>>({})
  const [dismissing, setDismissing] = useState(false)
  const host = useMemo<HeaderHost>(
    () => ({
      register: (key, items) =>
        setEntries((now) => ((now[key] ?? null) === items ? now : { ...now, [key]: items })),
      setDismissing,
    }),
    [],
  )
  const active = dismissing ? null : (entries.listen ?? entries.read)
  return (
    <HostContext value={host}>
      {children}
      {active && <MediaBar {...active} />}
    </HostContext>
  )
}

/** `items` should keep its identity between renders: each new object registers again. */
export function useMediaHeaderItems(key: string, items: MediaHeaderItems | null): void {
  const host = useContext(HostContext)
  useEffect(() => {
    host?.register(key, items)
    return () => host?.register(key, null)
  }, [host, key, items])
}

const ignore = () => {}
export const useMediaHeaderDismissing = (): ((dismissing: boolean) => void) =>
  useContext(HostContext)?.setDismissing ?? ignore
