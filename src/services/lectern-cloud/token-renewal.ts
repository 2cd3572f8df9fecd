const RENEWAL_COOLDOWN_MS = 60_000

/** Returns when to renew a token: after half of its lifetime. Returns null when its expiry is unknown. */
export function renewAtFor(expiresAt: string | null | undefined, now: number): number | null {
  const expiry = Date.parse(expiresAt ?? '')
  return Number.isNaN(expiry) ? null : now + Math.floor(Math.max(0, expiry - now) / 2)
}

type Renewal<Dispatch> = {
  readToken: () => Promise<string | null>
  renew: (dispatch: Dispatch) => Promise<unknown>
  now?: () => number
}

export function createSessionRenewal<Dispatch>({ readToken, renew, now = Date.now }: Renewal<Dispatch>) {
  let last: { token: string; at: number } | undefined
  return {
    /** Returns a token for another attempt, or null. */
    async tokenAfterRejection(dispatch: Dispatch, sentToken: string | null): Promise<string | null> {
      const stored = await readToken()
      if (stored && stored !== sentToken) return stored
      // A server that refuses new tokens must not cause endless renewals
      if (last?.token === sentToken && now() - last.at < RENEWAL_COOLDOWN_MS) return null
      await renew(dispatch)
      const token = await readToken()
      if (!token || token === sentToken) return null
      last = { token, at: now() }
      return token
    },
  }
}

type Retry<Answer> = {
  run: () => Promise<Answer>
  isRejected: (answer: Answer) => boolean
  /** The token that the last run sent. */
  sentToken: () => string | null
  tokenAfterRejection: (sentToken: string | null) => Promise<string | null>
}

export async function retryOnceAfterRejection<Answer>({
  run,
  isRejected,
  sentToken,
  tokenAfterRejection,
}: Retry<Answer>): Promise<Answer> {
  const answer = await run()
  return isRejected(answer) && (await tokenAfterRejection(sentToken())) ? run() : answer
}
