import { sql } from 'kysely'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { logger } from '#app/core/logging/logger.ts'
import { installCrashClient } from '#app/core/reporting/crash-reports.ts'
import { db } from '#app/database/handles.ts'
import { setPageColors } from '#app/features/appearance/theme.ts'
import { appBackgrounded, migrationsComplete, navItemPressed } from '#app/store/actions.ts'
import { startAppListening } from '#app/store/listening.ts'
import { preferenceEndpoints } from '#app/store/preference-endpoints.ts'
import { openLibrary } from '../../test/library.ts'
import { store } from './store.ts'

const { getGlobalPreferences, updateGlobalPreference } = preferenceEndpoints.endpoints
const page = { shown: () => 'dark', show: vi.fn(), fill: vi.fn() }

beforeAll(async () => {
  await openLibrary()
  setPageColors(page)
  vi.spyOn(logger, 'warn').mockResolvedValue()
  await store.dispatch(getGlobalPreferences.initiate()).unwrap()
})
afterAll(() => installCrashClient(undefined))

test('a listener that fails is reported once, and stops neither the others nor itself', async () => {
  const report = vi.fn()
  installCrashClient({ exception: report })
  const broken = new Error('broken')
  const heard: string[] = []
  startAppListening({
    actionCreator: appBackgrounded,
    effect() {
      heard.push('first')
      throw broken
    },
  })
  startAppListening({ actionCreator: appBackgrounded, effect: () => void heard.push('second') })

  for (let round = 0; round < 2; round++) store.dispatch(appBackgrounded())
  await expect.poll(() => logger.warn).toHaveBeenCalledTimes(2)
  expect(heard).toEqual(['first', 'second', 'first', 'second'])
  expect(report).toHaveBeenCalledExactlyOnceWith(broken, { errorInfo: { raisedBy: 'effect' } })
})

test('other versions know an action by its old name', () => {
  expect(navItemPressed.type).toBe('navitemPressed')
})

test('colours and log follow the preferences, from the start and at each change', async () => {
  const change = (name: string, value: unknown) =>
    store.dispatch(updateGlobalPreference.initiate({ name, value } as never)).unwrap()

  store.dispatch(migrationsComplete())
  await expect.poll(() => page.fill).toHaveBeenCalledTimes(2)
  expect(page.show).toHaveBeenCalledExactlyOnceWith('system')
  // The visible appearance comes last
  expect(page.fill.mock.calls.map(([mode]) => mode as string)).toEqual(['light', 'dark'])
  expect(page.fill.mock.lastCall?.[1]).toMatchObject({ '--color-background': '#212529' })
  await expect.poll(() => logger.getSeverity()).toBe('error')

  page.fill.mockClear()
  const changing = change('accentColor', 'teal')
  expect(page.fill.mock.calls[0]).toEqual([
    'light',
    expect.objectContaining({ '--color-primary': '#14b8a6' }),
  ])
  await changing
  await change('accentColor', 'teal')
  await change('zenMode', true)
  expect(page.fill).toHaveBeenCalledTimes(2)

  // Dark colours can be chosen for light mode: the browser's own controls follow the colours
  page.fill.mockClear()
  await change('lightTheme', 'Night')
  expect(page.fill.mock.calls[0]).toEqual(['light', expect.objectContaining({ 'color-scheme': 'dark' })])

  page.show.mockClear()
  await change('darkMode', true)
  expect(page.show).toHaveBeenCalledExactlyOnceWith('dark')

  await change('logLevel', 'debug')
  expect(logger.getSeverity()).toBe('debug')
  await change('logLevel', 'info')
  expect(logger.getSeverity()).toBe('info')
})

test('a preference that can’t be stored goes back to what it was', async () => {
  const shown = () => getGlobalPreferences.select()(store.getState()).data?.zenMode
  expect(shown()).toBe(true)
  await sql`create trigger full before update on preferences begin select raise(abort, 'disk full'); end`.execute(
    db,
  )
  // Each undoes only its own change, even if the other one came later
  const changing = [false, null].map((value) =>
    store.dispatch(updateGlobalPreference.initiate({ name: 'zenMode', value } as never)),
  )
  expect(shown()).toBe(null)
  for (const { error } of await Promise.all(changing))
    expect(error).toMatchObject({ error: expect.stringContaining('disk full') })
  await expect.poll(() => shown()).toBe(true)
  await sql`drop trigger full`.execute(db)
})
