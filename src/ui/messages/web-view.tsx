/*
 * Ties the life of a platform web view to a React component. `WebView` holds only a counter used
 * as a key; `OpenWebView` opens the view in an effect, keeps its handle in a ref for the owner's
 * calls, and follows its events in `status` to choose the page to show.
 */
import { type Ref, useEffect, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react'
import { openWebView, type WebViewHandle, type WebViewOptions } from '#app/platform/web/web-view.ts'
import { PageMessage } from './page-message.tsx'

export type WebViewRef = Pick<WebViewHandle, 'run' | 'reload' | 'goBack'>
type Props = WebViewOptions & { ref?: Ref<WebViewRef> }
type Status = { kind: 'open' | 'closed' } | { kind: 'unavailable'; description: string }

/**
 * Keeps a web view open while it is mounted, and opens a new one when `url`, `hidden`, `script` or `userAgent` changes.
 * A visible web view is a separate window, so this component only shows a hint. A hidden one renders nothing.
 */
export function WebView(props: Props) {
  // A new key discards `OpenWebView`, whose cleanup closes the old view, and mounts another that
  // opens afresh.
  const [attempt, setAttempt] = useState(0)
  return <OpenWebView key={attempt} {...props} reopen={() => setAttempt(attempt + 1)} />
}

function OpenWebView({
  ref,
  url,
  hidden,
  script,
  userAgent,
  reopen,
  ...handlers
}: Props & { reopen: () => void }) {
  const view = useRef<WebViewHandle>(null)
  // The open view calls the handlers through this ref, so new ones take effect without opening it
  // again.
  const latest = useRef(handlers)
  useLayoutEffect(() => {
    latest.current = handlers
  })
  const [status, setStatus] = useState<Status>({ kind: 'open' })

  useEffect(() => {
    const opened = openWebView({
      url,
      hidden,
      script,
      userAgent,
      // Without a `shouldLoad` handler, every address may load.
      shouldLoad: (address) => latest.current.shouldLoad?.(address) ?? true,
      onLoadStart: (address) => latest.current.onLoadStart?.(address),
      onLoadEnd: (address) => latest.current.onLoadEnd?.(address),
      onNavigation: (state) => latest.current.onNavigation?.(state),
      onMessage: (message) => latest.current.onMessage?.(message),
      onFileDownload: (address) => latest.current.onFileDownload?.(address),
      // Only an `unavailable` error replaces the page. Others just reach the owner's handler.
      onError(error) {
        if (error.unavailable) setStatus({ kind: 'unavailable', description: error.description })
        latest.current.onError?.(error)
      },
      onClosed() {
        setStatus({ kind: 'closed' })
        latest.current.onClosed?.()
      },
    })
    view.current = opened
    // The status is reset after `close`, so that a view opened for a new `url` doesn't start with
    // the old one's message.
    return () => {
      opened.close()
      setStatus({ kind: 'open' })
    }
  }, [url, hidden, script, userAgent])

  // The handle never changes, because it looks up the current view at each call. With no view, the
  // calls do nothing.
  useImperativeHandle(
    ref,
    () => ({
      run: async (code) => view.current?.run(code),
      reload: () => view.current?.reload(),
      goBack: () => view.current?.goBack(),
    }),
    [],
  )

  // Stands after the hooks, which must run in every render. The owner of a hidden view learns of
  // failures only through its handlers.
  if (hidden) return null
  if (status.kind === 'unavailable')
    return (
      <PageMessage
        title="Couldn't open the page"
        text={status.description}
        button={{ label: 'Try Again', press: reopen }}
      />
    )
  if (status.kind === 'closed')
    return <PageMessage title="The window was closed" button={{ label: 'Open It Again', press: reopen }} />
  // `URL.parse` returns null for an invalid address, and the host is then left out.
  return (
    <PageMessage
      title="Continue in the window that opened"
      text={URL.parse(url)?.host}
      button={{ label: 'Show the Window', press: () => view.current?.focus() }}
    />
  )
}
