import { sql } from 'kysely'
import { beforeAll, expect, test } from 'vitest'
import { db } from '#app/database/handles.ts'
import { getStatusByName } from '#app/database/shelves/statuses.ts'
import { store } from '#app/startup/store.ts'
import { startAppListening } from '#app/store/listening.ts'
import { openLibrary } from '../../../test/library.ts'
import { addBooks } from '../../../test/small-library.ts'
import { bookRecordEndpoints } from './book-endpoints.ts'
import { shelfEndpoints } from './shelf-endpoints.ts'

const { getHomeShelfSources } = shelfEndpoints.endpoints
const home = () => getHomeShelfSources.select()(store.getState())
const finished = () => home().data!.completed.map((book) => `${book.uuid} ${book.status?.name}`)

/** Returns the finished shelf as it was first changed, and whether it had been read again by then. */
async function finish(bookUuid: string) {
  await expect.poll(() => home().status).toBe('fulfilled')
  const { data, fulfilledTimeStamp } = home()
  // The store tells its subscribers of several changes at once, but listeners of each
  const shown = new Promise((done) =>
    startAppListening({
      predicate: () => home().data!.completed.length > data!.completed.length,
      effect(_, listener) {
        listener.unsubscribe()
        done({ books: finished(), wasRead: home().fulfilledTimeStamp !== fulfilledTimeStamp })
      },
    }),
  )
  const statusUuid = (await getStatusByName('Completed')).uuid
  await store.dispatch(bookRecordEndpoints.endpoints.updateStatus.initiate({ bookUuid, statusUuid }))
  return shown
}

beforeAll(async () => {
  await openLibrary()
  await addBooks({ tide: { progress: 0.5, readAt: 2 }, moss: { status: 'Completed' }, fern: {}, reed: {} })
  await store.dispatch(getHomeShelfSources.initiate())
})

test('a finished book moves to its shelf before the shelves have been read again', async () => {
  expect(await finish('tide')).toEqual({ books: ['tide Completed', 'moss Completed'], wasRead: false })
})

test('a status that could not be stored is taken back', async () => {
  await sql`create trigger refuse before insert on book_to_status when new.book_uuid = 'fern'
    begin select raise(abort, 'refused'); end`.execute(db)
  await finish('fern')
  await expect.poll(finished).not.toContain('fern Completed')
})
