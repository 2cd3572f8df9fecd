import { setTimeout as wait } from 'node:timers/promises'
import { hasPassed } from '#app/lib/time/has-passed.ts'
import { isTypedAddress } from './home-network.ts'

/*
 * A login that a server has refused isn't sent to it again until the user signs in: some servers lock the account after
 * a few wrong passwords, also for the right one.
 */

type Login = {
  /** The addresses that refused it since it was last accepted. */
  refusedAt: Set<string>
  /** When the server last answered to it, whatever the answer. */
  answeredAt: number
  acceptedAt: number
  /** Set while the first request after a while is on its way. */
  trial?: Promise<unknown>
}
/** By origin and login. */
const logins = new Map<string, Login>()

/**
 * A server can refuse one address to everybody, or each download to an account that is right. After the second one, only
 * the address that the user typed for the server is tried once more.
 */
const ENOUGH_REFUSALS = 2
/** A password can have been changed since it was accepted. Then a page full of covers must not try it with each. */
const ACCEPTED_FOR_MS = 10_000
const LONGEST_TRIAL_MS = 3000
/** Then it is tried once more: the administrator may have set the former password again. */
const REFUSED_FOR_MS = 15 * 60_000

/** Call it when the user signs in, perhaps with the same password as before. */
export const tryLoginsAgain = (): void => logins.clear()

const isRefused = ({ refusedAt, answeredAt }: Login, url: string) =>
  (refusedAt.has(url) || (refusedAt.size >= ENOUGH_REFUSALS && !isTypedAddress(url, undefined))) &&
  !hasPassed(REFUSED_FOR_MS, answeredAt)

/** Sends a request, without its login if the server has refused that. Only passwords count, not tokens. */
export async function sendWithLogin<Answer extends { statusCode: number }>(
  url: string,
  authorization: string | undefined,
  send: (withLogin: boolean) => Promise<Answer>,
): Promise<Answer> {
  if (!authorization?.startsWith('Basic ')) return send(true)
  const key = `${new URL(url).origin} ${authorization}`
  const login = logins.get(key) ?? { refusedAt: new Set<string>(), answeredAt: 0, acceptedAt: 0 }
  logins.set(key, login)
  const deadline = Date.now() + LONGEST_TRIAL_MS
  while (login.trial && Date.now() < deadline)
    await Promise.race([login.trial, wait(deadline - Date.now(), undefined, { ref: false })])
  if (isRefused(login, url)) return send(false)

  const sending = send(true)
  if (hasPassed(ACCEPTED_FOR_MS, login.acceptedAt)) {
    const trial = sending
      .catch(() => {})
      .then(() => {
        if (login.trial === trial) login.trial = undefined
      })
    login.trial = trial
  }
  const { statusCode } = await sending
  if (statusCode === 401) {
    if (hasPassed(REFUSED_FOR_MS, login.answeredAt)) login.refusedAt.clear()
    login.refusedAt.add(url)
    login.acceptedAt = 0
  } else if (statusCode < 400) {
    login.refusedAt.clear()
    login.acceptedAt = Date.now()
  }
  login.answeredAt = Date.now()
  return sending
}
