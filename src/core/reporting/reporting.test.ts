import { afterEach, expect, test, vi } from 'vitest'
import { fetchFailureKind } from './noise.ts'
import { anonId, resetReproTrail, trail, trailLines } from './repro-trail.ts'
import { scrubBreadcrumb } from './scrub-breadcrumb.ts'
import { deepLinkPattern } from './session-context.ts'
import {
  countUsage,
  flushUsage,
  installUsageSender,
  noteSettingsQuery,
  noteSettingsResultOpened,
  type UsageCounter,
} from './usage.ts'

afterEach(() => installUsageSender(undefined))

test.each([
  [{ authExpired: true }, 'auth'],
  [{ statusCode: 404 }, 'http4xx'],
  [new Error('Not read', { cause: { status: 502 } }), 'http5xx'],
  [new TypeError('Network request failed'), 'network'],
  ['Unexpected token < in JSON', 'parse'],
  [Object.create(null), 'other'],
])('kind of failure %#', (error, kind) => expect(fetchFailureKind(error)).toBe(kind))

test('the trail collapses repeats, drops what is not allowed and keeps 100 steps', () => {
  resetReproTrail(0)
  const book = anonId('ABC')
  for (const at of [1000, 4000, 7000, 13_000])
    trail('seek', { book: anonId('abc'), title: 'Emma', author: 'Austen', n: -1 }, at)
  expect(trailLines()).toEqual([`+7.0s seek x3 book=${book}`, `+13.0s seek book=${book}`])
  for (let n = 0; n < 99; n++) trail('queue', { n })
  expect(trailLines()).toHaveLength(100)
  expect(trailLines()[0]).toContain('+13.0s')
})

test.each([
  ['app://book/123', 'book/[id]'],
  ['https://example.org/s/book?title=Emma', 's/[id]'],
  ['app://', 'root'],
  ['Emma', 'unknown'],
])('link %s', (url, pattern) => expect(deepLinkPattern(url)).toBe(pattern))

test.each([
  [
    'fetch',
    { url: 'https://me:pw@nas.lan/api/v2/books/123/files?token=x' },
    { url: '/api/v2/books/:id/files' },
  ],
  ['touch', { path: [{ name: 'Button', label: 'Emma' }] }, { path: [{ name: 'Button' }] }],
  [
    'library-cleanup',
    { trigger: 'after sync', committed: 3, planned_demoted: 2.9, title: 'Emma' },
    { committed: 1, planned_demoted: 2 },
  ],
])('%s breadcrumbs are scrubbed', (category, data, kept) =>
  expect(scrubBreadcrumb({ category, data }).data).toEqual(kept),
)

test('usage counts hide ids, settle searches and stay bounded', () => {
  const send = vi.fn<(counters: UsageCounter[]) => void>()
  countUsage('button', 'early')
  installUsageSender(send)
  countUsage('button', 'row-123')
  trail('download.request', { origin: 'auto', format: 'ebook' })
  noteSettingsQuery('da', 3)
  noteSettingsQuery(' Dark  Mode ', 1)
  noteSettingsResultOpened('theme')
  for (let n = 0; n < 300; n++) countUsage('button', `x${String(n).split('').join('_')}`)
  flushUsage()
  const [counters = []] = send.mock.lastCall ?? []
  expect(counters.slice(0, 3).map(({ name }) => name)).toEqual(['(other)', 'dark mode', 'theme'])
  expect(counters.slice(200)).toEqual([{ area: 'button', name: '(overflow)', n: 103 }])
})
