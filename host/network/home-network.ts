import { lookup } from 'node:dns/promises'
import { BlockList, isIP } from 'node:net'
import { networkInterfaces } from 'node:os'
import { Agent, buildConnector, interceptors } from 'undici'
import { withoutTrailingSlashes } from '#app/lib/addresses/trailing-slashes.ts'
import { get, keys, set } from '../key-values.ts'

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

/** Devices at home often have a public IPv6 address, too, which begins like that of this computer. */
function isNeighbour(address: string): boolean {
  const network = new BlockList()
  for (const own of Object.values(networkInterfaces()).flat())
    if (own?.family === 'IPv6' && !own.internal) network.addSubnet(own.address, 64, 'ipv6')
  return network.check(address, 'ipv6')
}

type Address = { address: string; family: number }
const isAtHome = ({ address, family }: Address) =>
  family === 6
    ? homeNetworks.check(address, 'ipv6') || isNeighbour(address)
    : homeNetworks.check(address, 'ipv4')

const storedUnder = 'own-servers.'
/** Stores the addresses of the user's servers. They are also known to the next run, before the page has told them. */
export function setOwnServers(kind: string, addresses: readonly string[]): void {
  set(storedUnder + kind, JSON.stringify(addresses))
  keepPlaces()
}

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

/*
 * The owner of a server's name decides where it leads, and can change that at any time, such as to the user's router. So
 * a server that was in the internet when it was added stays there. With HTTPS, a certificate proves that it is the same
 * server, and it may move.
 */

type Place = 'home' | 'internet'
/** Where the servers of this run were reached, by origin. */
const reached = new Map<string, Place>()
const placesKey = 'places-of-servers'
const keptPlaces = () => JSON.parse(get(placesKey) ?? '{}') as Record<string, Place>
/** The first one holds, and with HTTPS the latest. */
function placeOf(origin: string, kept = keptPlaces()[origin]): Place | undefined {
  const now = reached.get(origin)
  return origin.startsWith('https:') ? (now ?? kept) : (kept ?? now)
}

/** Stores where the user's servers are, and forgets those of removed servers. */
function keepPlaces(): void {
  const kept = keptPlaces()
  const origins = (ownServers() ?? []).map((address) => URL.parse(address)?.origin ?? '')
  const places = origins.flatMap((origin) => {
    const place = placeOf(origin, kept[origin])
    return place ? [[origin, place]] : []
  })
  const next = JSON.stringify(Object.fromEntries(places))
  if (next !== get(placesKey)) set(placesKey, next)
}
function noteConnection({ protocol, host }: buildConnector.Options, address: string): void {
  const origin = `${protocol}//${host}`
  const place = isAtHome({ address, family: isIP(address) }) ? 'home' : 'internet'
  const before = reached.get(origin)
  if (before === place || (before === 'internet' && protocol === 'http:')) return
  reached.set(origin, place)
  keepPlaces()
}

async function isServerAtHome({ origin, hostname }: URL): Promise<boolean> {
  const place = placeOf(origin)
  if (place) return place === 'home'
  const addresses = await addressesOf(hostname).catch(() => [])
  return addresses.length > 0 && addresses.every(isAtHome)
}

/** A server can name itself differently than the user does, so its network address counts. */
async function isOwnEndpoint({ address }: Address, port: number): Promise<boolean> {
  for (const own of ownServers() ?? []) {
    const url = URL.parse(own)
    if (!url || portOf(url) !== port || !(await isServerAtHome(url))) continue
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
 * Called when a server redirects to another one. Returns whether the user trusts it to lead into the home network: only a
 * server at home may do so. Where it redirects its typed address, the user's server is, too.
 */
export async function mayLeadHome(from: string, to: string, isTyped: boolean): Promise<boolean> {
  if (!(await isServerAtHome(new URL(from)))) return false
  const { origin } = new URL(to)
  const known = JSON.parse(get(`${storedUnder}moved`) ?? '[]') as string[]
  if (isTyped && !known.includes(origin)) setOwnServers('moved', [...known, origin])
  return true
}

const noting =
  (connect: buildConnector.connector): buildConnector.connector =>
  (options, callback) =>
    connect(options, (...[error, socket]) => {
      if (error) return callback(error, null)
      noteConnection(options, socket.remoteAddress ?? '')
      callback(null, socket)
    })
const dispatcherWith = (connect: buildConnector.connector) =>
  new Agent({ connect }).compose(interceptors.decompress({ skipErrorResponses: false }))

export const openDispatcher = dispatcherWith(noting(buildConnector({})))
/** Connects to allowed addresses only. The name is looked up once, so that it can't lead elsewhere a moment later. */
export const guardedDispatcher = dispatcherWith((options, callback) => {
  allowedAddresses(options.hostname, portOf(options)).then(
    (allowed) =>
      noting(
        buildConnector({
          lookup: (_, { all }, answer) =>
            all ? answer(null, allowed) : answer(null, allowed[0]!.address, allowed[0]!.family),
        }),
      )(options, callback),
    (error: Error) => callback(error, null),
  )
})

/**
 * Returns whether a request must be guarded: to an address that the document at `namedBy` names, or to a server that was
 * in the internet when it was added.
 */
export function needsGuard(url: string, namedBy: string | undefined): boolean {
  const { host, origin, protocol } = new URL(url)
  const own = namedBy === undefined ? [] : ownServers()
  /**
   * With HTTPS, only the server itself can answer under its name. Without, another device could, unless the server is at
   * home: its files are often named with "http:" though it is reached with HTTPS.
   */
  function isOn(known: string) {
    const server = URL.parse(known)
    if (server?.host !== host) return false
    return protocol === 'https:' || server.origin === origin || placeOf(server.origin) === 'home'
  }
  const isKnown = namedBy === undefined || [namedBy, ...(own ?? [])].some(isOn)
  return isKnown ? protocol === 'http:' && placeOf(origin) === 'internet' : own !== null
}
