import { patreonSite } from '#app/core/build-flags.ts'
import { type FailureCode, failureCodeOf } from '#app/lib/errors/failure-code.ts'
import { deviceFetch } from '#app/platform/network.ts'
import { secureStore } from '#app/platform/storage/secure-store.ts'
import { webCookies } from '#app/platform/web/web-view.ts'

/* Stores the session. Patreon issues no token, so the app uses the session cookie of its web site. */

export const PATREON_CONFIG = {
  get API_BASE_URL() {
    return `${patreonSite()}/api`
  },
  get LOGIN_URL() {
    return `${patreonSite()}/login`
  },
  USER_AGENT:
    'Mozilla/5.0 (iPhone; CPU iPhone OS 17_0 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/17.0 Mobile/15E148 Safari/604.1',
}

const COOKIE_KEY = 'patreon.session_cookie'
const USERNAME_KEY = 'patreon.username'
const EXPIRED_KEY = 'patreon.session_expired'
const PATREON_KEYCHAIN_KEYS = [COOKIE_KEY, USERNAME_KEY, EXPIRED_KEY]

export const getToken = () => secureStore.read(COOKIE_KEY)
export const getUsername = () => secureStore.read(USERNAME_KEY)
export const isSessionExpired = async () => (await secureStore.read(EXPIRED_KEY)) === 'true'
export const markSessionExpired = () => secureStore.write(EXPIRED_KEY, 'true')

export const sessionHeaders = (cookie: string) => ({
  Cookie: `session_id=${cookie}`,
  'User-Agent': PATREON_CONFIG.USER_AGENT,
})

type PatreonUser = { id: string; username: string | null }

/** Stores the session if the site accepts it. Never rejects. After a failure, the earlier session is kept. */
export async function login(
  cookie: string,
): Promise<{ success: true; user: PatreonUser } | { success: false; code: FailureCode }> {
  try {
    const response = await deviceFetch(
      `${PATREON_CONFIG.API_BASE_URL}/current_user?fields[user]=email,full_name,image_url`,
      { headers: sessionHeaders(cookie) },
    )
    if (!response.ok) return { success: false, code: failureCodeOf(response) }
    const { data }: { data: { id: string; attributes: { full_name?: string; email?: string } } } =
      await response.json()
    const username = data.attributes.full_name || data.attributes.email || null
    await secureStore.write(COOKIE_KEY, cookie)
    await secureStore.remove(EXPIRED_KEY)
    await (username ? secureStore.write(USERNAME_KEY, username) : secureStore.remove(USERNAME_KEY))
    return { success: true, user: { id: data.id, username } }
  } catch (error) {
    return { success: false, code: failureCodeOf(error) }
  }
}

export async function logout(): Promise<void> {
  for (const key of PATREON_KEYCHAIN_KEYS) await secureStore.remove(key)
  // The sign-in page would otherwise go on with the same account
  void webCookies.clear(patreonSite()).catch(() => {})
}

export const canSyncPatreon = (): Promise<boolean> =>
  Promise.all([getToken(), isSessionExpired()]).then(
    ([cookie, expired]) => Boolean(cookie) && !expired,
    () => false,
  )

/** Returns true when only the user can make the source sync again. */
export const needsPatreonSignIn = async (): Promise<boolean> =>
  (await getToken()) === null || (await isSessionExpired())

export const isKeychainLockedError = (error: unknown): boolean =>
  /User interaction is not allowed/i.test(String(error))
