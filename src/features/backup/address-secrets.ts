import { mapValues } from 'es-toolkit/object'
import { listAllServerConnections } from '#app/database/servers/connections.ts'
import { getServers } from '#app/database/servers/servers.ts'
import { addressKeysIn } from '#app/lib/address-keys.ts'
import { isRecord } from '#app/lib/is-record.ts'
import type { Row, TableDump } from './archive-format.ts'

/*
 * The personal address of a catalog holds a key, which also stands in the addresses of its books' covers. Backups have
 * marks in its place; the keys are among the encrypted logins.
 */

/** The name of the keys among the logins, whose other names are the uuids of servers. */
export const ADDRESS_KEYS = 'addressKeys'
/** `origin` is the only server to which the key may be sent. */
type AddressKey = { key: string; origin: string }

const markOf = (index: number) => `•••${index}•••`
const anyMark = /•••\d+•••/
const originOf = (address: string) => URL.parse(address)?.origin ?? ''

export async function readAddressKeys(): Promise<AddressKey[]> {
  const [servers, connections] = await Promise.all([getServers(), listAllServerConnections()])
  const addresses = [...servers.map(({ baseUrl }) => baseUrl), ...connections.map(({ url }) => url)]
  return [...new Set(addresses)]
    .flatMap((address) => addressKeysIn(address).map((key) => ({ key, origin: originOf(address) })))
    .toSorted((a, b) => b.key.length - a.key.length)
}

const mapTexts = (dump: TableDump, change: (text: string) => string | null): TableDump =>
  mapValues(
    dump,
    (rows) =>
      rows?.map((row): Row =>
        mapValues(row, (value) => (typeof value === 'string' ? change(value) : value)),
      ) ?? null,
  )

export const hideKeysOf = (dump: TableDump, keys: readonly AddressKey[]): TableDump =>
  keys.length
    ? mapTexts(dump, (text) =>
        keys.reduce(
          (now, { key, origin }, index) =>
            now.includes(key) && originOf(now) === origin
              ? now.replaceAll(key, markOf(index))
              : now.replaceAll(key, '•••'),
          text,
        ),
      )
    : dump

/**
 * Puts the keys back into the addresses of their own servers: anybody who can write to the folder may have changed the
 * rows. An address without its key is removed, and comes back with the next sync.
 */
export function withKeysOf(dump: TableDump, keys: unknown): TableDump {
  const known = Array.isArray(keys) ? keys.filter(isRecord) : []
  return mapTexts(dump, (text) => {
    if (!anyMark.test(text)) return text
    const whole = known.reduce<string>(
      (now, { key, origin }, index) =>
        originOf(now) === origin ? now.replaceAll(markOf(index), () => String(key)) : now,
      text,
    )
    return anyMark.test(whole) ? null : whole
  })
}
