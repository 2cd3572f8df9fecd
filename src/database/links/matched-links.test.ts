import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { withoutForeignKeys } from '#app/database/connection/without-foreign-keys.ts'
import { db } from '#app/database/handles.ts'
import { openLibrary } from '../../../test/library.ts'
import { addBooks } from '../../../test/small-library.ts'
import { linkBooks } from './link-groups.ts'
import { vetoPairByKeys } from './link-vetoes.ts'
import { linkMatchedPairs } from './matched-links.ts'

await openLibrary()
await addBooks(Object.fromEntries(Array.from('abcdef', (uuid) => [uuid, { localContentKey: uuid }])))
beforeEach(async () => {
  await db.deleteFrom('bookGroup').execute()
  await db.deleteFrom('bookLinkVeto').execute()
})

const words = (text = '') => text.split(' ').filter(Boolean)
async function storedGroups() {
  const groups = await db.selectFrom('bookGroup').selectAll().execute()
  const links = await db.selectFrom('bookLink').selectAll().orderBy('bookUuid').execute()
  return groups.map(({ uuid, primaryBookUuid }) => {
    const members = links.filter(({ groupUuid }) => groupUuid === uuid).map(({ bookUuid }) => bookUuid)
    expect(members).toContain(primaryBookUuid)
    return members.join('')
  })
}

// Each letter is a book; "!" marks evidence that may join two groups
test.for([
  { found: 'ab ac bc de', groups: 'abc de', linked: 3 },
  { found: 'ab cd bc', groups: 'ab cd', linked: 2 },
  { found: 'ab cd bc!', groups: 'abcd', linked: 3 },
  { auto: 'ab cd', found: 'ef de! bc!', groups: 'abcdef', linked: 3 },
  { manual: 'ab cd', found: 'bc! ae', groups: 'abe cd', linked: 1 },
  { auto: 'ab', manual: 'cd ef', found: 'bc! ae!', groups: 'abcd ef', linked: 1 },
  { apart: 'ac', found: 'ab bc cd bd!', groups: 'ab cd', linked: 2, vetoed: 2 },
  { found: 'az bc', groups: 'bc', linked: 1, gone: 1 },
  {
    manual: 'ab cd',
    apart: 'be df',
    away: 'b d',
    found: 'ae cf ef',
    groups: 'ab cd ef',
    linked: 1,
    vetoed: 2,
  },
])('found $found gives $groups', async ({ auto, manual, apart, away, found, groups, ...counts }) => {
  for (const pair of words(auto)) await linkBooks(Array.from(pair), { origin: 'auto' })
  for (const pair of words(manual)) await linkBooks(Array.from(pair), { origin: 'manual' })
  for (const [a, b] of words(apart)) await vetoPairByKeys(a!, b!, 'Unlinked by the user')
  await withoutForeignKeys((transaction) =>
    transaction.deleteFrom('book').where('uuid', 'in', words(away)).execute(),
  )
  onTestFinished(() =>
    addBooks(Object.fromEntries(words(away).map((uuid) => [uuid, { localContentKey: uuid }]))),
  )
  const outcome = await linkMatchedPairs(
    words(found).map(([a, b, strong]) => ({
      uuids: [a!, b!],
      reason: '',
      confidence: 1,
      mayMerge: !!strong,
    })),
  )
  expect(outcome).toMatchObject({ vetoed: 0, gone: 0, ...counts })
  expect((await storedGroups()).toSorted()).toEqual(words(groups))
})
