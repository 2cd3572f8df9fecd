import { lookup } from 'node:dns/promises'
import { BlockList, isIP } from 'node:net'
import { Agent, buildConnector, interceptors } from 'undici'
import { withoutTrailingSlashes } from '#app/lib/trailing-slashes.ts'
import { get, keys, set } from '../services/key-values.ts'

/*
 * A catalog's feed or a chapter can name any address as its picture or next page. Such an address may lead to the internet,
 * but into this computer and the home network only where a server of the user is: otherwise a stranger's file could
 * restart a router.
 */

const homeNetworks = new BlockList()
for (const [network, prefix] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
] as const)
  homeNetworks.addSubnet(network, prefix)
for (const [network, prefix] of [
  ['::', 127],
  ['fc00::', 7],
  ['fe80::', 10],
] as const)
  homeNetworks.addSubnet(network, prefix, 'ipv6')

type Address = { address: string; family: number }
const isAtHome = ({ address, family }: Address) => homeNetworks.check(address, family === 6 ? 'ipv6' : 'ipv4')

const storedUnder = 'own-servers.'
/** Stores the addresses of the user's servers. They are also known to the next run, before the page has told them. */
export const setOwnServers = (kind: string, addresses: readonly string[]): void =>
  set(storedUnder + kind, JSON.stringify(addresses))

/** Returns null as long as the page has never told those of the library. */
function ownServers(): string[] | null {
  const stored = keys().filter((key) => key.startsWith(storedUnder))
  const fromSettings = Object.entries(process.env).flatMap(([name, value]) =>
    name.startsWith('LECTERN_') && value ? [value] : [],
  )
  return stored.includes(`${storedUnder}library`)
    ? [...stored.flatMap((key) => JSON.parse(get(key) ?? '[]') as string[]), ...fromSettings]
    : null
}

const portOf = ({ port, protocol }: { port?: string | number | null; protocol: string }) =>
  Number(port) || (protocol === 'https:' ? 443 : 80)
async function addressesOf(hostname: string): Promise<Address[]> {
  const plain = hostname.replace(/^\[|\]$/g, '')
  const family = isIP(plain)
  return family ? [{ address: plain, family }] : lookup(plain, { all: true })
}

/** A server can name itself differently than the user does, so its network address counts. */
async function isOwnEndpoint({ address }: Address, port: number): Promise<boolean> {
  for (const own of ownServers() ?? []) {
    const url = URL.parse(own)
    if (!url || portOf(url) !== port) continue
    const addresses = await addressesOf(url.hostname).catch(() => [])
    if (addresses.some((one) => one.address === address)) return true
  }
  return false
}

async function allowedAddresses(hostname: string, port: number): Promise<Address[]> {
  const allowed: Address[] = []
  for (const one of await addressesOf(hostname))
    if (!isAtHome(one) || (await isOwnEndpoint(one, port))) allowed.push(one)
  if (allowed.length) return allowed
  throw Object.assign(new Error('This address leads into the home network, but to none of your servers'), {
    code: 'HOME_NETWORK',
  })
}

/**
 * Returns whether this is exactly the address that the user typed for a server. While a server is being added, it isn't
 * stored yet, and `namedBy` is its address.
 */
export const isTypedAddress = (url: string, namedBy: string | undefined): boolean =>
  [namedBy, ...(ownServers() ?? [])].some(
    (typed) => typed && withoutTrailingSlashes(typed) === withoutTrailingSlashes(url),
  )

/**
 * Remembers where a server at home redirects its typed address: the user's server is there, too. Servers in the internet
 * can't name a device at home in this way.
 */
export async function noteMovedServer(from: string, to: string): Promise<void> {
  const { origin } = new URL(to)
  const known = JSON.parse(get(`${storedUnder}moved`) ?? '[]') as string[]
  if (known.includes(origin)) return
  const addresses = await addressesOf(new URL(from).hostname).catch(() => [])
  if (addresses.length && addresses.every(isAtHome)) setOwnServers('moved', [...known, origin])
}

/** Connects to allowed addresses only. The name is looked up once, so that it can't lead elsewhere a moment later. */
export const guardedDispatcher = new Agent({
  connect(options, callback) {
    allowedAddresses(options.hostname, portOf(options)).then(
      (allowed) =>
        buildConnector({
          lookup: (_, { all }, answer) =>
            all ? answer(null, allowed) : answer(null, allowed[0]!.address, allowed[0]!.family),
        })(options, callback),
      (error: Error) => callback(error, null),
    )
  },
}).compose(interceptors.decompress({ skipErrorResponses: false }))

/** Returns whether a request to this address, which the document at `namedBy` names, must be guarded. */
export function needsGuard(url: string, namedBy: string | undefined): boolean {
  if (namedBy === undefined) return false
  const host = URL.parse(url)?.host
  const own = ownServers()
  return own !== null && ![namedBy, ...own].some((known) => host && URL.parse(known)?.host === host)
}
