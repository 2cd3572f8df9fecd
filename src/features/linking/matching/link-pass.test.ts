import { sql } from 'kysely'
import { beforeAll, expect, test } from 'vitest'
import { createBooks, updateBook } from '#app/database/books/books.ts'
import { db } from '#app/database/handles.ts'
import { unlinkBook } from '#app/database/links/link-groups.ts'
import { listIgnoredPairs, listLinkedGroups } from '#app/features/linking/queries.ts'
import { openLibrary } from '../../../../test/library.ts'
import { runAutoLinkPass } from './pass-scheduling.ts'
import { getLinkProposals, listAllLinkSuggestions } from './proposals.ts'

const copy = (uuid: string, title: string, format: 'ebook' | 'audiobook') => ({
  book: { uuid, title, localContentKey: `key-${uuid}` },
  [format]: { uuid },
  creators: [{ uuid: 'anna', name: 'Anna Smith', role: 'aut' }],
})
const groups = async () =>
  (await listLinkedGroups()).map(({ members }) =>
    members
      .map(({ bookUuid }) => bookUuid)
      .toSorted()
      .join(' '),
  )

beforeAll(async () => {
  await openLibrary()
  await createBooks(db, [
    // More than one page of candidates
    ...Array.from({ length: 250 }, (_, number) => copy(`other-${number}`, `Other ${number}`, 'ebook')),
    copy('salt-text', 'The Salt Road', 'ebook'),
    copy('salt-audio', 'The Salt Road (Unabridged)', 'audiobook'),
    copy('glass-text', 'Glass Tides', 'ebook'),
    copy('glass-audio', 'Glass Tides', 'audiobook'),
    copy('ember-one', 'Ember Crown', 'ebook'),
    copy('ember-two', 'Ember Crown', 'ebook'),
  ])
})

test('certain pairs are linked, doubtful ones suggested, and an unchanged library is skipped', async () => {
  expect(await runAutoLinkPass()).toMatchObject({ linked: 2, pairsConsidered: 3 })
  expect(await groups()).toEqual(['glass-audio glass-text', 'salt-audio salt-text'])
  expect(await listAllLinkSuggestions()).toMatchObject([
    { a: { uuid: 'ember-one' }, b: { uuid: 'ember-two' } },
  ])
  expect(await getLinkProposals('ember-two')).toMatchObject([
    { candidate: { uuid: 'ember-one' }, verdict: { kind: 'propose' } },
  ])
  // The links that the pass made change its input once
  expect(await runAutoLinkPass()).toMatchObject({ linked: 0, pairsConsidered: 1 })
  expect(await runAutoLinkPass()).toMatchObject({ pairsConsidered: 0 })
})

test('what the user unlinked stays apart, and a link that the rules no longer make is undone', async () => {
  await unlinkBook('salt-audio', { veto: true })
  await updateBook('glass-audio', { title: 'Quite Another Book' })
  await updateBook('ember-one', { title: 'Renamed' })
  expect(await runAutoLinkPass()).toMatchObject({ linked: 0, affectedBookUuids: { length: 1 } })
  expect(await groups()).toEqual([])
  expect(await listIgnoredPairs()).toMatchObject([
    { a: { title: 'The Salt Road (Unabridged)' }, b: { title: 'The Salt Road' } },
  ])
  expect(await getLinkProposals('ember-two')).toEqual([])
})

test('volumes, namesakes and an abridged version stay apart; a pair that fails holds up no other', async () => {
  const byOther = [{ uuid: 'bo', name: 'Bo Lind', role: 'aut' }]
  await createBooks(db, [
    copy('one', 'Night Ferry, Book 1', 'ebook'),
    copy('two', 'Night Ferry, Book 2', 'audiobook'),
    copy('whole', 'Low Water', 'ebook'),
    copy('cut', 'Low Water (Abridged)', 'audiobook'),
    copy('hers', 'Home', 'ebook'),
    { ...copy('his', 'Home', 'audiobook'), creators: byOther },
    copy('bad-text', 'Broken Mast', 'ebook'),
    copy('bad-audio', 'Broken Mast', 'audiobook'),
    copy('good-text', 'Fair Wind', 'ebook'),
    copy('good-audio', 'Fair Wind', 'audiobook'),
  ])
  await sql`create trigger no_link before insert on book_link when new.book_uuid = 'bad-audio'
    begin select raise(abort, 'refused'); end`.execute(db)
  expect(await runAutoLinkPass()).toMatchObject({ linked: 1, incomplete: true })
  expect(await groups()).toEqual(['good-audio good-text'])
})

test('two authors are the same in another order, also where a source writes them as one name', async () => {
  const by = (name: string) => ({ creators: [{ uuid: name, name, role: 'aut' }] })
  await createBooks(db, [
    { ...copy('joint-text', 'Good Weather', 'ebook'), ...by('Bo Lee & Anna Smith') },
    { ...copy('joint-audio', 'Good Weather', 'audiobook'), ...by('Anna Smith, Bo Lee') },
  ])
  expect(await runAutoLinkPass()).toMatchObject({ linked: 1 })
})
