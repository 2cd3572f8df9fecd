import { createHash, randomUUID } from 'node:crypto'
import type { Reply, TestRequest } from './base.ts'

const md5 = (text: string) => createHash('md5').update(text).digest('hex')

/**
 * Protects routes like calibre in its digest mode: basic authentication gets status 400, and every refusal contains a
 * new nonce, even for a wrong password.
 */
export function createDigest({ username, password }: { username: string; password: string }) {
  const realm = 'calibre'
  const nonces = new Set<string>()

  function refuse(): Reply {
    const nonce = randomUUID()
    nonces.add(nonce)
    const challenge = `Digest realm="${realm}", nonce="${nonce}", algorithm="MD5", qop="auth"`
    return { status: 401, headers: { 'www-authenticate': challenge } }
  }
  return {
    /** Returns the refusal of a request, or undefined if it is signed correctly. */
    refusalOf({ method, path, query, headers: { authorization = '' } }: TestRequest): Reply | undefined {
      if (authorization && !authorization.startsWith('Digest '))
        return { status: 400, body: 'Unsupported authentication method' }
      const field = (name: string) => RegExp(`\\b${name}="?([^",]*)`).exec(authorization)?.[1] ?? ''
      const uri = path + (query.size ? `?${query}` : '')
      if (authorization && decodeURIComponent(field('uri')) !== decodeURIComponent(uri))
        return {
          status: 400,
          body: 'The uri in the Request Line and the Authorization header do not match',
        }
      const signed = [
        md5(`${username}:${realm}:${password}`),
        ...['nonce', 'nc', 'cnonce'].map(field),
        'auth',
        md5(`${method}:${field('uri')}`),
      ]
      return nonces.has(field('nonce')) && field('response') === md5(signed.join(':')) ? undefined : refuse()
    },
    /** Simulates a restart: old nonces are refused, but not marked as stale. */
    forgetNonces: (): void => nonces.clear(),
  }
}
