import { afterAll, expect, test, vi } from 'vitest'
import { logger } from '#app/core/logging/logger.ts'
import { bookOpenFirstPage, bookOpenTapped } from '#app/core/performance/book-open-timing.ts'
import { breadcrumbPlayback } from '#app/core/reporting/breadcrumbs.ts'
import { reportException } from '#app/core/reporting/crash-reports.ts'
import { reportableError } from '#app/core/reporting/reportable-error.ts'
import { countUsage, flushUsage } from '#app/core/reporting/usage.ts'
import { startTestServer } from '../../../test/servers/base.ts'
import { isCrashReportingOn, startCrashReporting, switchCrashReports } from './crash-reporting.ts'
import { submitBugReport } from './screens/bug-report.ts'

const sentry = await startTestServer({ 'POST /api/7/envelope/': () => ({ body: '{}' }) })
afterAll(() => sentry.stop())
const received = () => sentry.requests.map(({ body }) => body.toString()).join('\n')
const eventId = 'a'.repeat(32)
const uuid = '6f1c2a9e-1111-4222-8333-abcdefabcdef'

test('without a key nothing starts, and a bug report says that it was not sent', async () => {
  startCrashReporting()
  expect(isCrashReportingOn()).toBe(false)
  await expect(submitBugReport('Help', eventId)).rejects.toThrow('Bug reporting is unavailable')
})

test('reports arrive without titles, addresses, tokens, paths or ids', { timeout: 20_000 }, async () => {
  process.env.LECTERN_CRASH_REPORTS_DSN = `${sentry.url.replace('//', `//${'0'.repeat(32)}@`)}/7`
  startCrashReporting()
  logger.info('Opening Middlemarch')
  breadcrumbPlayback('play', uuid)
  reportException(new TypeError('Network request failed: noisy'))
  reportException(new Error(`Unreadable “Middlemarch” ${uuid} in /home/dorothea/books/x`), {
    request: { token: 'hunter2' },
  })
  logger.error(
    'Sync of Middlemarch failed',
    reportableError('SourceSyncFailed', new Error('HTTP 404 at https://nas.example/a?X-Plex-Token=hunter2'), {
      tags: { 'sync.source': 'plex' },
      extra: { error: 'Import failed: Middlemarch.epub', peer: '192.168.1.20:8080' },
    }),
  )
  bookOpenTapped({ entry: 'read', format: 'ebook' })
  bookOpenFirstPage()
  countUsage('button', 'send-bug-report')
  flushUsage()
  for (const expected of [
    'Unreadable',
    'SourceSyncFailed',
    '"sync.source":"plex"',
    'bc playback:play',
    'repro_session',
    '"book_open"',
    'app.usage',
  ])
    await vi.waitFor(() => expect(received()).toContain(expected), 8000)
  expect(received()).not.toMatch(/Middlemarch|dorothea|hunter2|nas\.example|192\.168|6f1c2a9e|noisy/)
})

test('with the switch off, only a bug report leaves, and its fate is told', async () => {
  reportException(new Error('Just before the switch'))
  switchCrashReports(false)
  reportException(new Error('After the switch'))
  sentry.fail('POST /api/7/envelope/', { reply: { status: 429 }, times: 1 })
  await expect(submitBugReport('Pages stick', eventId)).rejects.toThrow('Sentry did not accept')
  sentry.fail('POST /api/7/envelope/', { until: new Promise(() => {}), times: 1 })
  await expect(submitBugReport('Pages stick', eventId, { timeoutMs: 300 })).rejects.toThrow(
    'Could not confirm delivery',
  )
  await submitBugReport(' Pages stick ', eventId)
  expect(received()).toContain('"feedback":{"message":"Pages stick"}')
  expect(received()).not.toContain('the switch')
})
