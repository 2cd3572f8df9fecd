import { hardcoverApiOrigin, hardcoverClientId, hardcoverWebOrigin } from '#app/core/build-flags.ts'
import { HARDCOVER, type ReadingProfile } from '#app/features/reading-accounts/queries.ts'

export type ReadingProvider = {
  id: string
  name: string
  profileUrl: (username: string) => string
  /** A function, because the settings are loaded with the device's session. */
  oauth: () => { issuer: string; clientId: string; redirectUri: string; scopes: string[] }
  fetchProfile: (accessToken: string) => Promise<ReadingProfile>
}

type Me = { id: number; username: string | null; name: string | null; image: { url: string | null } | null }

export const hardcoverProvider: ReadingProvider = {
  id: HARDCOVER,
  name: 'Hardcover',
  profileUrl: (username) => `${hardcoverWebOrigin()}/@${encodeURIComponent(username)}`,
  oauth: () => ({
    issuer: hardcoverApiOrigin(),
    clientId: hardcoverClientId(),
    redirectUri: 'dididevidozur://oauth/hardcover',
    scopes: ['read:me:content', 'read:catalog', 'read:library', 'write:library', 'write:reviews'],
  }),
  async fetchProfile(token) {
    const { hardcoverQuery } = await import('./client.ts')
    const { data } = await hardcoverQuery<{ me?: Me[] }>(token, '{ me { id username name image { url } } }')
    const me = data?.me?.[0]
    if (!me) throw new Error('Hardcover: `me` returned no user')
    return {
      providerUserId: String(me.id),
      username: me.username,
      displayName: me.name,
      avatarUrl: me.image?.url ?? null,
    }
  },
}

export const READING_PROVIDERS: readonly ReadingProvider[] = [hardcoverProvider]
export const getReadingProvider = (id: string): ReadingProvider | null =>
  READING_PROVIDERS.find((provider) => provider.id === id) ?? null
