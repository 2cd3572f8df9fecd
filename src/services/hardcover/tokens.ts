import { createKeyedSingleFlight } from '#app/lib/async/single-flight.ts'
import { secureStore } from '#app/platform/storage/secure-store.ts'

export type ReadingTokens = { accessToken: string; refreshToken: string | null; expiresAt: number | null }

export class SignInRequiredError extends Error {
  override name = 'SignInRequiredError'
  readonly accountUuid: string
  constructor(accountUuid: string) {
    super('reading account needs sign-in')
    this.accountUuid = accountUuid
  }
}

export class RefreshRefusedError extends Error {
  override name = 'RefreshRefusedError'
  readonly code: string
  constructor(code: string) {
    super(`refresh refused: ${code}`)
    this.code = code
  }
}

const ENTRIES = ['access', 'refresh', 'expiresAt'] as const
const keyOf = (accountUuid: string, entry: (typeof ENTRIES)[number]) =>
  `readingAccount.${accountUuid}.${entry}`

export async function readTokens(accountUuid: string): Promise<ReadingTokens | null> {
  const [accessToken, refreshToken, expiry] = await Promise.all(
    ENTRIES.map((entry) => secureStore.read(keyOf(accountUuid, entry))),
  )
  if (!accessToken) return null
  const expiresAt = expiry && Number.isFinite(Number(expiry)) ? Number(expiry) : null
  return { accessToken, refreshToken: refreshToken || null, expiresAt }
}

export async function writeTokens(accountUuid: string, tokens: ReadingTokens): Promise<void> {
  const store = (key: string, value: string | null | undefined) =>
    value ? secureStore.write(key, value) : secureStore.remove(key)
  // The refresh token is stored first: the old one can't be used again, so an interruption must not lose the new one
  await store(keyOf(accountUuid, 'refresh'), tokens.refreshToken)
  await store(keyOf(accountUuid, 'access'), tokens.accessToken)
  await store(keyOf(accountUuid, 'expiresAt'), tokens.expiresAt?.toString())
}

export async function deleteTokens(accountUuid: string): Promise<void> {
  await Promise.all(ENTRIES.map((entry) => secureStore.remove(keyOf(accountUuid, entry))))
}

const REFRESH_LEEWAY_MS = 5 * 60_000

type TokenManagerPorts = {
  readTokens: typeof readTokens
  writeTokens: typeof writeTokens
  markNeedsSignIn: (accountUuid: string) => Promise<void>
  /** Throws `RefreshRefusedError` when the provider refuses the grant. */
  refresh: (accountUuid: string, refreshToken: string) => Promise<ReadingTokens>
}

/** Returns access tokens. Calls for one account share one renewal, because a refresh token can be used only once. */
export function createTokenManager(ports: TokenManagerPorts) {
  const single = createKeyedSingleFlight<string>()

  async function requireSignIn(accountUuid: string): Promise<never> {
    await ports.markNeedsSignIn(accountUuid)
    throw new SignInRequiredError(accountUuid)
  }

  async function refreshNow(accountUuid: string, { refreshToken }: ReadingTokens): Promise<string> {
    if (!refreshToken) return requireSignIn(accountUuid)
    const tokens = await ports.refresh(accountUuid, refreshToken).catch((error: unknown) => {
      if (error instanceof RefreshRefusedError) return requireSignIn(accountUuid)
      throw error
    })
    await ports.writeTokens(accountUuid, tokens)
    return tokens.accessToken
  }

  const accessToken = (accountUuid: string, isUsable: (tokens: ReadingTokens) => boolean) =>
    single(accountUuid, async () => {
      const tokens = await ports.readTokens(accountUuid)
      if (!tokens) throw new SignInRequiredError(accountUuid)
      return isUsable(tokens) ? tokens.accessToken : refreshNow(accountUuid, tokens)
    })

  return {
    getAccessToken: (accountUuid: string) =>
      accessToken(
        accountUuid,
        ({ expiresAt }) => expiresAt === null || expiresAt - Date.now() > REFRESH_LEEWAY_MS,
      ),
    /** Refreshes even if the token hasn't expired. */
    refreshAccessToken: (accountUuid: string) => accessToken(accountUuid, () => false),
  }
}
