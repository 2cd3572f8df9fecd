import { useEffect, useState, type ComponentType, type ReactNode } from 'react'

/**
 * Returns a component whose code is loaded when it is first rendered. Unlike `React.lazy`, it doesn't suspend, because
 * React shows a Suspense fallback for at least 300 ms, much longer than loading takes. A failure is thrown to the
 * nearest error boundary, and the next mount tries again.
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
