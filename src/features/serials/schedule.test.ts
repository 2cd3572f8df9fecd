import { afterEach, expect, test, vi } from 'vitest'
import {
  type CheckInterval,
  type CheckMode,
  describeSchedule,
  detectSchedule,
  isDue,
  withAddedCheckTime,
} from './schedule.ts'

afterEach(() => void vi.unstubAllEnvs())

/** Day 0 is Monday, 2 March 2026. */
const at = (day: number, hour: number, minute = 0) => Date.UTC(2026, 2, 2 + day, hour, minute)
const mondays = [-7, -14, -21, -28, -35, -42, -49].map((day) => at(day, 14))

test.each([
  ['too few posts', mondays.slice(0, 3), null],
  ['scattered times', [...mondays.slice(0, 4), at(-1, 3), at(-2, 8)], null],
  ['rare extra days', [...mondays, at(-4, 14), at(-11, 14)], { minuteOfDay: 840, weekdays: [1] }],
  [
    'posts around midnight',
    [at(-7, 23, 50), at(-13, 0, 20), at(-21, 23, 50), at(-27, 0, 20)],
    { minuteOfDay: 1430, weekdays: [1] },
  ],
])('the schedule with %s', (_, posts, schedule) => expect(detectSchedule(posts, at(0, 12))).toEqual(schedule))

test.each<[CheckMode, CheckInterval, checkedAt: number | null, now: number, due: boolean]>([
  ['background', 'recommended', at(0, 10), at(0, 14, 4), false],
  ['background', 'recommended', at(0, 14, 2), at(0, 14, 5), true],
  ['background', 'recommended', at(0, 14, 6), at(1, 2, 5), false],
  ['background', 'recommended', at(0, 14, 6), at(1, 2, 6), true],
  ['background', 'open', null, at(0, 0), false],
  ['background', '3h', at(0, 1), at(0, 3, 59), false],
  ['background', 'times', at(-1, 17), at(0, 7), true],
  ['background', 'times', at(-1, 19), at(0, 7), false],
  ['foreground', 'open', at(0, 1), at(0, 1, 15), true],
  ['foreground', '1h', at(0, 1), at(0, 1, 14), false],
  ['manual', 'open', at(0, 1), at(0, 1), true],
  // The clock was a year ahead
  ['background', 'recommended', at(365, 0), at(0, 10), true],
  ['background', '3h', at(365, 0), at(0, 10), true],
  ['background', 'times', at(365, 0), at(0, 10), true],
  ['foreground', 'open', at(365, 0), at(0, 10), true],
])('a %s check under "%s", case %#', (mode, interval, checkedAt, now, due) => {
  vi.stubEnv('TZ', 'UTC')
  expect(isDue(checkedAt, interval, mode, now, mondays, [480, 1080])).toBe(due)
})

test.each([
  [[], [480]],
  [[480], [480, 1200]],
  [
    [480, 1080, NaN],
    [480, 1080, 60],
  ],
  [
    [1, 2, 3, 4, 5, 6],
    [1, 2, 3, 4, 5, 6],
  ],
])('a check time added to %j', (times, added) => expect(withAddedCheckTime(times)).toEqual(added))

test('a schedule is described in the local time of the season', () => {
  vi.stubEnv('TZ', 'Europe/Berlin')
  const sundayNight = { minuteOfDay: 22 * 60 + 30, weekdays: [0] }
  expect(describeSchedule(sundayNight, at(0, 0))).toMatch(/^Usually Sun around/)
  expect(describeSchedule(sundayNight, at(120, 0))).toMatch(/^Usually Mon around/)
})
