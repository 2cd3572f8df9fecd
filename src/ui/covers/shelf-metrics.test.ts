import { describe, expect, test } from 'vitest'
import { badgeSizeForHeight, coverHeightForWidth, coverWidthForHeight } from './cover-metrics.ts'
import { homeShelfCoverSize, metricsFor, posterSnapOffsets, shelfContentInsets } from './shelf-metrics.ts'

test.each([
  [390, 'spacious', [131, 197, 50, 181]],
  [390, 'comfortable', [78, 117, 30, 108]],
  [390, 'compact', [54, 81, 20, 74]],
  [430, 'spacious', [147, 221, 55, 202]],
  [1024, 'spacious', [143, 215, 55, 198]],
  [320, 'compact', [44, 66, 18, 62]],
  [0, 'spacious', [44, 66, 28, 72]],
])('a %i wide screen shows %s covers at their size', (width, density, expected) => {
  expect(Object.values(homeShelfCoverSize(width, density))).toEqual(expected)
})

describe('the chrome of a shelf', () => {
  const heights = (density: string | undefined, scale?: number) => {
    const { headingMinHeight, headingToCardGap, shelfRowGap } = metricsFor(density, scale)
    return [headingMinHeight, headingToCardGap, shelfRowGap]
  }
  test.each([
    [1.3, [49, 13, 34]],
    [3, [76, 20, 52]],
    [0.85, [38, 10, 26]],
    [Number.NaN, [38, 10, 26]],
  ])('grows with a font scale of %d within its bounds', (scale, expected) => {
    expect(heights('compact', scale)).toEqual(expected)
    expect(metricsFor('compact', scale)).toMatchObject({ leadingInset: 8, trailingInset: 15 })
  })
  test('takes the default density for one it does not know', () => {
    expect(metricsFor('toString')).toEqual(metricsFor('spacious'))
    expect(metricsFor(undefined)).toEqual(metricsFor('spacious'))
  })
})

test('the outermost covers keep room for their badge', () => {
  expect(shelfContentInsets(metricsFor('spacious'), 0, 150)).toEqual({
    gap: 28,
    paddingLeft: 23,
    paddingRight: 23,
  })
  expect(shelfContentInsets(metricsFor('spacious'), 15, 150)).toEqual({
    gap: 0,
    paddingLeft: 8,
    paddingRight: 8,
  })
})
test('covers and badges round half up', () => {
  expect([coverHeightForWidth(131), coverWidthForHeight(100), badgeSizeForHeight(177)]).toEqual([197, 67, 18])
  expect(posterSnapOffsets([100, 100, 118], 12)).toEqual([0, 132, 264])
})
