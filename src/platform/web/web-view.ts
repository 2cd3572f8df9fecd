import { onDeviceEvent, service } from '#app/platform/bridge/device.ts'
import { randomUUID } from '#app/platform/random.ts'
import type { ViewEvent, ViewOptions } from '#host/web-view/view.ts'

/* A web view is a window of the user's own Chromium, or a hidden page of it. All views share lasting cookies. */

const webViews = service('webViews')

export type WebViewHandlers = {
  /**
   * Asked before each navigation, redirects included; a refused one is never sent. Addresses of other schemes than
   * http and https are reported here too, but never load.
   */
  shouldLoad?: (url: string) => boolean
  onLoadStart?: (url: string) => void
  /** Not called for a page that failed. */
  onLoadEnd?: (url: string) => void
  /** A page failed to load, or (`unavailable`) there is no browser to show it. */
  onError?: (error: { description: string; url: string; unavailable?: true }) => void
  onNavigation?: (state: { url: string; canGoBack: boolean }) => void
  /** What the top frame posts with `ReactNativeWebView.postMessage`, and the address that it is at. */
  onMessage?: (message: { data: string; url: string }) => void
  /** A link led to a file. It is dropped unless `browserDownloads.download` is called within a few seconds. */
  onFileDownload?: (url: string) => void
  /** The user closed the window, or the browser ended. Not called after `close`. */
  onClosed?: () => void
}
export type WebViewOptions = ViewOptions & WebViewHandlers & { url: string }

function deliver(event: ViewEvent, handlers: WebViewHandlers): void {
  switch (event.type) {
    case 'loadStart':
      return handlers.onLoadStart?.(event.url)
    case 'loadEnd':
      return handlers.onLoadEnd?.(event.url)
    case 'loadError':
      return handlers.onError?.(event)
    case 'navigation':
      return handlers.onNavigation?.(event)
    case 'message':
      return handlers.onMessage?.(event)
    case 'fileDownload':
      return handlers.onFileDownload?.(event.url)
  }
}

export function openWebView({ url, hidden, script, userAgent, ...handlers }: WebViewOptions) {
  const id = randomUUID()
  let isOpen = true
  const subscriptions = [
    onDeviceEvent('webView', (record) => {
      if (record.id === id && isOpen) deliver(record.event, handlers)
    }),
    onDeviceEvent('webViewQuestion', (record) => {
      if (record.id !== id) return
      let allowed = false
      try {
        allowed = isOpen && (handlers.shouldLoad?.(record.url) ?? true)
      } finally {
        void webViews.answer(record.question, allowed)
      }
    }),
  ]
  void webViews
    .show(id, url, { hidden, script, userAgent })
    .then(
      () => isOpen && handlers.onClosed?.(),
      (error: Error) => isOpen && handlers.onError?.({ description: error.message, url, unavailable: true }),
    )
    .finally(() => subscriptions.forEach((unsubscribe) => unsubscribe()))

  return {
    /** Runs a script in the current page. Rejects when the view is gone. */
    run: (code: string): Promise<void> => webViews.runScript(id, code),
    reload: (): void => void webViews.control(id, 'reload'),
    goBack: (): void => void webViews.control(id, 'goBack'),
    /** Brings its window to the front. */
    focus: (): void => void webViews.control(id, 'focus'),
    close(): void {
      isOpen = false
      void webViews.control(id, 'close')
    },
  }
}
export type WebViewHandle = ReturnType<typeof openWebView>

export const webCookies = {
  /** The values of a site's cookies by name, those hidden from scripts too. */
  read: (url: string): Promise<Record<string, string>> => webViews.readCookies(url),
  /** Expires every cookie of a site. */
  clear: (url: string): Promise<void> => webViews.clearCookies(url),
}

export const browserDownloads = {
  /** For a link that `onFileDownload` has just reported. A cancel rejects with the code "ERR_BROWSER_DOWNLOAD_CANCELLED". */
  download: (id: string, url: string, folderUri: string) => webViews.download(id, url, folderUri),
  cancel: (id: string): Promise<void> => webViews.cancelDownload(id),
  /** `expected` is 0 while the size is unknown. Returns the function that stops listening. */
  onProgress: (listener: (progress: { id: string; written: number; expected: number }) => void) =>
    onDeviceEvent('webViewDownloadProgress', listener),
}
