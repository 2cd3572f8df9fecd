import { createHash, randomUUID } from 'node:crypto'
import type { Reply, TestRequest } from './base.ts'

const md5 = (text: string) => createHash('md5').update(text).digest('hex')

/**
 * Guards routes as calibre does in its digest mode: a plain password gets 400, and every refusal brings a nonce of its own,
 * that of a wrong password too.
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
    /** Undefined for a request that is signed right. */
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
    /** As after a restart: the old nonces are refused, without being called stale. */
    forgetNonces: (): void => nonces.clear(),
  }
}
