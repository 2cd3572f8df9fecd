import { openWebView, webCookies } from './web-view.ts'

export type WebSignInResult =
  | { type: 'success'; url: string }
  /** "cancel": the user closed the window. "dismiss": the caller's signal ended it. */
  | { type: 'cancel' | 'dismiss' }
  | { type: 'error'; message: string }

/**
 * Opens a sign-in page in a browser window. It asks who signs in, as the last one to do so can be another person. Ends, and
 * closes the window, when the page is sent to an address that begins with `returnUrl`; that address is never requested.
 * `script` runs in each page. Never rejects.
 */
export async function openWebSignIn(
  url: string,
  returnUrl: string | null,
  { signal, script }: { signal?: AbortSignal; script?: string } = {},
): Promise<WebSignInResult> {
  await webCookies.clear(url).catch(() => {})
  if (signal?.aborted) return { type: 'dismiss' }
  const { promise, resolve } = Promise.withResolvers<WebSignInResult>()
  let hasShownPage = false
  const view = openWebView({
    url,
    script,
    shouldLoad(address) {
      const hasReturned = returnUrl !== null && address.startsWith(returnUrl)
      if (hasReturned) resolve({ type: 'success', url: address })
      return !hasReturned
    },
    onNavigation: () => {
      hasShownPage = true
    },
    // Once the site has shown a page, the user can go back or reload in the window
    onError: ({ description }) => hasShownPage || resolve({ type: 'error', message: description }),
    onClosed: () => resolve({ type: 'cancel' }),
  })
  const dismiss = () => resolve({ type: 'dismiss' })
  signal?.addEventListener('abort', dismiss)
  return promise.finally(() => {
    signal?.removeEventListener('abort', dismiss)
    view.close()
  })
}
