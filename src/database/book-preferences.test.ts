import { sql } from 'kysely'
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { logger } from '#app/core/logging/logger.ts'
import {
  bookGroupAsDefaults,
  rewritePageThemeOverride,
  snapshotBookGroup,
} from '#app/core/preferences/book-preference-groups.ts'
import { defaultPreferences } from '#app/core/preferences/default-preferences.ts'
import { openLibrary } from '../../test/library.ts'
import {
  deleteBookPreferences,
  getBookPreferences,
  rewriteBookPageThemes,
  updateBookPreference,
} from './book-preferences.ts'
import { db } from './handles.ts'
import { getBookLinkState } from './links/book-link-state.ts'
import { refreshLinkingMode, setLinkingMode } from './links/linking-mode.ts'
import { updatePreference } from './preferences.ts'

beforeAll(async () => {
  await openLibrary()
  await db
    .insertInto('server')
    .values({ uuid: 's', baseUrl: 'http://s', provider: 'plex_manual', name: 'Attic' })
    .execute()
  const books = [
    { uuid: 'here', title: 'Emma', localContentKey: 'local:1' },
    { uuid: 'there', title: 'Emma (read aloud)', serverUuid: 's', serverBookUuid: '9' },
    { uuid: 'other', title: 'Persuasion' },
  ]
  for (const book of books) await db.insertInto('book').values(book).execute()
  await db.insertInto('audiobook').values({ uuid: 'a', bookUuid: 'there' }).execute()
  await db.insertInto('bookGroup').values({ uuid: 'g', primaryBookUuid: 'there' }).execute()
  await db
    .insertInto('bookLink')
    .values([
      { uuid: 'l1', groupUuid: 'g', bookUuid: 'here', origin: 'auto' },
      { uuid: 'l2', groupUuid: 'g', bookUuid: 'there', origin: 'auto' },
    ])
    .execute()
})
beforeEach(async () => {
  setLinkingMode(true)
  await db.deleteFrom('bookPreferences').execute()
})

test('a book’s settings belong to all of its copies, while linking is on', async () => {
  expect((await updateBookPreference('here', 'typography', { scale: 1.3 })).toSorted()).toEqual([
    'here',
    'there',
  ])
  expect(await getBookPreferences('there')).toEqual({ typography: { scale: 1.3 } })
  expect(await getBookPreferences('other')).toEqual({})

  await updatePreference('autoLinkBooks', false)
  expect(await refreshLinkingMode()).toBe(false)
  expect(await updateBookPreference('here', 'typography', { scale: 2 })).toEqual(['here'])
  expect(await getBookPreferences('there')).toEqual({ typography: { scale: 1.3 } })
})

test('a new name of a theme doesn’t bring back what a copy had before it was linked', async () => {
  const rows = [
    { bookUuid: 'here', theme: 'Ink', updatedAt: '2021-01-01 00:00:00' },
    { bookUuid: 'there', theme: 'Dusk', updatedAt: '2022-01-01 00:00:00' },
  ]
  for (const { theme: pageLightTheme, ...row } of rows) {
    const value = JSON.stringify({ pageLightTheme })
    await db
      .insertInto('bookPreferences')
      .values({ uuid: row.bookUuid, name: 'voduro', value, ...row })
      .execute()
  }
  await rewriteBookPageThemes({ from: 'Ink', to: 'Night' })
  expect(await getBookPreferences('here')).toEqual({ voduro: { pageLightTheme: 'Dusk' } })
  await rewriteBookPageThemes({ from: 'Dusk', to: 'Dawn' })
  expect(await getBookPreferences('here')).toEqual({ voduro: { pageLightTheme: 'Dawn' } })
})

test('the latest change counts; in the same second, the book’s own', async () => {
  await updateBookPreference('here', 'readingDirection', 'rtl')
  await sql`drop trigger book_preferences_trigger`.execute(db)
  await sql`update book_preferences set updated_at = '2021-01-01 00:00:00'`.execute(db)
  await sql`update book_preferences set value = '"ltr"' where book_uuid = 'there'`.execute(db)
  const both = async () => Promise.all(['here', 'there'].map(getBookPreferences))
  expect(await both()).toEqual([{ readingDirection: 'rtl' }, { readingDirection: 'ltr' }])
  await sql`update book_preferences set updated_at = '2020-01-01 00:00:00' where book_uuid = 'here'`.execute(
    db,
  )
  expect(await both()).toEqual([{ readingDirection: 'ltr' }, { readingDirection: 'ltr' }])
})

test('a copy that is gone is passed over', async () => {
  const warned = vi.spyOn(logger, 'warn')
  setLinkingMode(false)
  expect(await updateBookPreference('deleted', 'audio', { speed: 2 })).toEqual(['deleted'])
  expect(warned).toHaveBeenCalledWith('[bookPreferences] skipped audio for deleted: the book row is gone')
})

test('settings go by name, and page themes follow a new name', async () => {
  const own = { pageLightTheme: 'Sepia', pageDarkTheme: 'Dark', keepScreenAwake: false }
  await updateBookPreference('here', 'voduro', own)
  await updateBookPreference('here', 'audio', { speed: 2 })
  await rewriteBookPageThemes({ from: 'Sepia', to: null })
  await deleteBookPreferences('there', ['audio'])
  await deleteBookPreferences('there', [])
  expect(await getBookPreferences('here')).toEqual({ voduro: { ...own, pageLightTheme: null } })
  expect(rewritePageThemeOverride(own, 'Night', 'Ink')).toBeUndefined()
})

test('a group of settings can become the default, and that can be undone', () => {
  const book = {
    typography: { scale: 1.3, lineHeight: undefined },
    layout: null as never,
    audio: { speed: 2 },
  }
  const { typography, layout, voduro } = defaultPreferences
  expect(bookGroupAsDefaults(defaultPreferences, book, 'text')).toEqual({
    typography: { ...typography, scale: 1.3 },
  })
  expect(snapshotBookGroup(defaultPreferences, book, 'text')).toEqual({
    global: { typography, layout, voduro },
    book: { typography: book.typography },
  })
})

test('the state of a link names its copies, servers’ before the device’s own', async () => {
  const state = await getBookLinkState('here')
  expect(state).toMatchObject({ groupUuid: 'g', primaryBookUuid: 'there', pinnedPrimaryBookUuid: null })
  expect(state.members).toEqual([
    expect.objectContaining({
      bookUuid: 'there',
      bookKey: '9',
      serverName: 'Attic',
      isPrimary: true,
      hasAudiobook: true,
      hasEbook: false,
    }),
    expect.objectContaining({ bookUuid: 'here', bookKey: 'local:1', serverName: null, isPrimary: false }),
  ])
  expect(await getBookLinkState('other')).toMatchObject({
    groupUuid: null,
    members: [{ bookUuid: 'other', isPrimary: true, origin: 'manual' }],
  })
})
