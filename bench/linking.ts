import { ok } from 'node:assert'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as delay } from 'node:timers/promises'
import { openBarePage } from '../test/bare-page.ts'
import { openBuiltApp, timeWithLongestBlock } from './built-app.ts'
import { type Area, timed } from './measure.ts'

/** Measures the automatic linking of a library in which four of five books have a copy. */
export const linking: Area = async function* ({ browser }) {
  const bare = await openBarePage('bench/page.ts')
  const queries = await bare.page.evaluate(async () => {
    const { openLibrary, fillWithCopies, runAutoLinkPass, db } = await app.libraryModules()
    await openLibrary()
    await fillWithCopies(5000)
    // The links of a pass count as a change once
    await runAutoLinkPass()
    await runAutoLinkPass()
    const count = await app.countQueries(runAutoLinkPass)
    await db.destroy()
    return count
  })
  await bare.closeKeepingData()

  const { data } = bare.host
  using library = new DatabaseSync(join(data, 'database/vuruzaviviv.ud'), { timeout: 30_000 })
  const read = (query: string) => Object.values(library.prepare(query).get() ?? {})[0]
  library.exec(`pragma foreign_keys = on; delete from book_group;
    update link_input_stamp set pass_version = null;
    delete from preferences where name = 'autoLinkBooks';
    insert into preferences (uuid, name, value) values ('linking', 'autoLinkBooks', 'false')`)
  await using built = await openBuiltApp(browser, { data })
  const { page, host } = built
  const row = (name: RegExp) => page.getByRole('button', { name }).locator('..')
  await page.goto(`${host.origin}/home/settings/linked-books`)
  await row(/^Suggestions/)
    .getByText(/^[\d,]+$/)
    .waitFor()

  let measured = 0
  const { longestBlock } = await timeWithLongestBlock(page, async () => {
    await page.getByRole('switch', { name: 'Combine Versions' }).click()
    measured = await timed(async () => {
      while (!read('select pass_version from link_input_stamp')) await delay(10)
    })
    // The screens then read the library again, which must not block either
    await row(/^Linked Books/)
      .getByText('3,000')
      .waitFor()
  })
  ok(read('select count(*) from book_link') === 8000)
  yield { name: 'linking 10,000 books of three sources', measured, atMost: 5000, unit: 'ms' }
  yield { name: 'its longest block', measured: longestBlock, atMost: 50, unit: 'ms' }
  yield { name: 'a pass over an unchanged library', measured: queries, atMost: 1, unit: 'queries' }
}
