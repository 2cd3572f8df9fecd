import { delay } from 'es-toolkit/promise'
import { listAllServerConnections } from '#app/database/servers/connections.ts'
import { getServers } from '#app/database/servers/servers.ts'
import { addressKeysIn, isKeyLike, isSamePart, mapAddressParts } from '#app/lib/addresses/address-keys.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import type { BackupTable, TableDump } from './archive-format.ts'
import { mapTexts } from './map-texts.ts'

/*
 * The personal address of a catalog holds a key, which also stands in the addresses of its books' covers. Backups have
 * marks in its place; the keys are among the encrypted logins.
 */

/** The name of the keys among the logins, whose other names are the uuids of servers. */
export const ADDRESS_KEYS = 'addressKeys'
/** `origin` is the only server to which the key may be sent. */
type AddressKey = { key: string; origin: string }

const markOf = (index: number) => `•••${index}•••`
const anyMark = /•••(\d+)•••/g
const anyAddress = /\b[a-z][a-z\d+.-]{0,20}:\/\/[^\s"<>\\]+/gi
const originOf = (address: string) => URL.parse(address)?.origin ?? ''

export async function readAddressKeys(): Promise<AddressKey[]> {
  const [servers, connections] = await Promise.all([getServers(), listAllServerConnections()])
  const addresses = [...servers.map(({ baseUrl }) => baseUrl), ...connections.map(({ url }) => url)]
  const keys = addresses.flatMap((address) =>
    addressKeysIn(address).map((key): AddressKey => ({ key, origin: originOf(address) })),
  )
  return [...new Map(keys.map((one) => [`${one.origin} ${one.key}`, one])).values()]
}

function hideIn(address: string, keys: readonly AddressKey[]): string {
  const origin = originOf(address)
  const isOwn = ({ origin: own }: AddressKey) => own === origin
  // A server with two addresses can have the same key in both
  const ownFirst = [...keys.entries()].toSorted(([, a], [, b]) => Number(isOwn(b)) - Number(isOwn(a)))
  return mapAddressParts(address, (part) =>
    ownFirst.reduce((now, [index, one]) => {
      // Short ones are ordinary words elsewhere
      const isLong = isKeyLike(one.key)
      if ((isLong || isOwn(one)) && isSamePart(now, one.key)) return markOf(index)
      return isLong ? now.replaceAll(one.key, markOf(index)) : now
    }, part),
  )
}

/** A description can link to its catalog without the host. Nothing puts such a key back. */
const hideElsewhere = (text: string, keys: readonly AddressKey[]) =>
  keys.reduce((now, { key }, index) => (isKeyLike(key) ? now.replaceAll(key, markOf(index)) : now), text)

export const hideKeysOf = (dump: TableDump, keys: readonly AddressKey[]): TableDump =>
  keys.length
    ? mapTexts(dump, (text) => {
        const open = text.includes('://')
          ? text.replace(anyAddress, (address) => hideIn(address, keys))
          : text
        return hideElsewhere(open, keys)
      })
    : dump

/**
 * Puts the keys back into the addresses of their own servers: anybody who can write to the folder may have changed the
 * rows. A backup without logins gets those of the servers that are here. An address without its key is removed.
 */
export async function withKeysOf(dump: TableDump, stored: unknown): Promise<TableDump> {
  const keys = Array.isArray(stored) ? stored.filter(isRecord) : []
  const keysHere = Map.groupBy(await readAddressKeys(), ({ origin }) => origin)
  function withKeys(text: string): string | null {
    if (text.search(anyMark) < 0) return text
    const whole = text.replace(anyAddress, (address) => {
      const origin = originOf(address)
      const here = keysHere.get(origin) ?? []
      return address.replace(anyMark, (mark, index: string) => {
        const known = keys[Number(index)]
        if (known) return known.origin === origin ? String(known.key) : mark
        return here.length === 1 ? here[0]!.key : mark
      })
    })
    return whole.search(anyMark) < 0 || !/^[a-z][a-z\d+.-]*:\/\/\S+$/i.test(whole) ? whole : null
  }
  const whole: TableDump = {}
  for (const table of Object.keys(dump) as BackupTable[]) {
    whole[table] = mapTexts(dump[table], withKeys)
    // All tables of a large library at once would block the page
    await delay(0)
  }
  return whole
}
