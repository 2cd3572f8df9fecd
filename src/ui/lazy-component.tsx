import { useEffect, useState, type ComponentType, type ReactNode } from 'react'

/**
 * A component whose code is loaded when it is first rendered. Unlike `React.lazy` it doesn't suspend: once React has
 * shown a Suspense fallback it keeps it for 300 ms, several times as long as the loading takes. A failed load is thrown
 * to the nearest error boundary, and tried again by the next mount.
 */
export function lazyComponent<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  fallback: ReactNode = null,
) {
  let Loaded: ComponentType<Props> | undefined
  const preload = async () => {
    const component = Loaded ?? (await load())
    return (Loaded ??= component)
  }
  function Lazy(props: Props) {
    const [{ Component }, setState] = useState({ Component: Loaded })
    useEffect(() => {
      if (Component) return
      preload().then(
        (loaded) => setState({ Component: loaded }),
        (error: unknown) =>
          setState(() => {
            throw error
          }),
      )
    }, [Component])
    return Component ? <Component {...props} /> : fallback
  }
  return Object.assign(Lazy, { preload })
}
