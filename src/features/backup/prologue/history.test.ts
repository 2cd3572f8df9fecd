import { beforeAll, expect, test } from 'vitest'
import { getBook } from '#app/database/entries/entry-books.ts'
import { openLibrary } from '../../../../test/library.ts'
import { addBooks } from '../../../../test/small-library.ts'
import { importHistory } from './history.ts'

beforeAll(openLibrary)

test('an imported history never sets back what was read here', async () => {
  await addBooks({
    done: { audiobook: 'NONE', status: 'Completed', progress: 0.9 },
    begun: { audiobook: 'NONE', progress: 0.2 },
  })
  const match = { localTitle: '', status: 'Reading' as const, tbr: false, progress: 0.5 }
  await importHistory(
    ['done', 'begun'].map((bookUuid) => ({ ...match, bookUuid })),
    () => {},
  )
  const read = async (uuid: string) => {
    const book = await getBook(uuid)
    return [book?.status?.name, book?.position?.locator.locations?.totalProgression]
  }
  expect(await read('done')).toEqual(['Completed', 0.9])
  expect(await read('begun')).toEqual(['Reading', 0.5])
})
