import { beforeEach, expect, test, vi } from 'vitest'
import { createBackgroundGrace } from './background-grace.ts'

let said: boolean[]
let grace: ReturnType<typeof createBackgroundGrace>
beforeEach(() => {
  vi.useFakeTimers()
  said = []
  grace = createBackgroundGrace({ graceMs: 10_000, setPresent: (present) => said.push(present) })
  return () => vi.useRealTimers()
})

test('a short stay in the background goes unnoticed', () => {
  grace.foreground(0)
  grace.background(0)
  vi.advanceTimersByTime(4000)
  grace.foreground(4000)
  vi.advanceTimersByTime(60_000)
  expect(said).toEqual([])
})
test('a longer one reports false when the grace ends, whatever comes between, and true after the return', () => {
  grace.background(0)
  vi.advanceTimersByTime(2000)
  grace.background(2000)
  vi.advanceTimersByTime(8000)
  expect(said).toEqual([false])
  grace.foreground(15_000)
  expect(said).toEqual([false])
  vi.advanceTimersByTime(0)
  expect(said).toEqual([false, true])
})
test('the time away counts even when the timers slept, and a new stay cancels the return', () => {
  grace.background(0)
  grace.foreground(60_000)
  expect(said).toEqual([false])
  grace.background(60_000)
  vi.advanceTimersByTime(100)
  expect(said).toEqual([false])
  grace.foreground(60_100)
  vi.advanceTimersByTime(0)
  expect(said).toEqual([false, true])
})
test('nothing is reported after the end', () => {
  grace.background(0)
  grace.dispose()
  vi.advanceTimersByTime(60_000)
  expect(said).toEqual([])
})
