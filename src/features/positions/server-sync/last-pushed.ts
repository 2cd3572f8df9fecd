import { noop } from 'es-toolkit/function'
import { createSerializer } from '#app/lib/async/serialized.ts'
import { keyValues } from '#app/platform/storage/key-value.ts'
import type { ServerBook } from './progress-source.ts'
import type { LastPushed, Stay } from './server-rules.ts'

/* What the sync with servers keeps from one pass to the next, also after a restart. */

const PUSHED_KEY = 'server-progress.pushed'
const STAYS_KEY = 'server-progress.stays'
const MOST_PUSHED = 500

const oneByOne = createSerializer()
const read = async <Kept>(key: string): Promise<Kept | null> => {
  const kept = await keyValues.get(key).catch(() => null)
  return kept === null ? null : (JSON.parse(kept) as Kept)
}
const keep = (key: string, value: unknown) => keyValues.set(key, JSON.stringify(value)).catch(noop)

type Book = Pick<ServerBook, 'bookUuid' | 'serverBookUuid'>
/** Names the book's record on its server. One that is deleted and added there again has a new record, without a place. */
const recordOf = ({ bookUuid, serverBookUuid }: Book) => `${bookUuid} ${serverBookUuid}`
const readPushed = async () => new Map(await read<[string, LastPushed][]>(PUSHED_KEY))
const changePushed = (change: (pushed: Map<string, LastPushed>) => void) =>
  oneByOne(PUSHED_KEY, async () => {
    const pushed = await readPushed()
    change(pushed)
    await keep(PUSHED_KEY, [...pushed].slice(-MOST_PUSHED))
  })

export const lastPushedFor = async (book: Book): Promise<LastPushed | null> =>
  (await readPushed()).get(recordOf(book)) ?? null
export const notePushed = (book: Book, place: LastPushed): Promise<void> =>
  changePushed((pushed) => {
    // The latest ones come last
    pushed.delete(recordOf(book))
    pushed.set(recordOf(book), place)
  })
/** Call this after a restore here, or when a server has made the records of these books anew with their former ids. */
export const forgetPushed = (bookUuids: readonly string[]): Promise<void> =>
  changePushed((pushed) => {
    for (const record of pushed.keys()) if (bookUuids.includes(record.split(' ')[0]!)) pushed.delete(record)
  })

const readStays = async () => (await read<Record<string, Stay>>(STAYS_KEY)) ?? {}
/** `key` is that of the entry. */
export const readStay = async (key: string): Promise<Stay | undefined> => (await readStays())[key]
export const keepStay = (key: string, stay?: Stay): Promise<void> =>
  oneByOne(STAYS_KEY, async () => {
    const { [key]: before, ...stays } = await readStays()
    if (stay || before) await keep(STAYS_KEY, stay ? { ...stays, [key]: stay } : stays)
  })
