import { describe, expect, test } from 'vitest'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import { placeAfter, recordedLocator } from './places.ts'

const trackOf = (duration: number, index: number): PlayerTrack => ({
  bookUuid: 'book',
  format: 'audiobook',
  title: '',
  bookTitle: '',
  author: null,
  narrator: null,
  coverUri: null,
  uri: `file:///${index}`,
  relativeUri: `${index}.mp3`,
  mimeType: '',
  duration,
})
const tracks = [100, 50, 200].map(trackOf)

describe('So many seconds on or back', () => {
  test.each([
    ['within a track', tracks, [0, 40], 30, [0, 70]],
    ['into the next', tracks, [0, 90], 30, [1, 20]],
    ['over a whole one', tracks, [0, 90], 80, [2, 20]],
    ['back over a whole one', tracks, [2, 10], -70, [0, 90]],
    ['before the start', tracks, [1, 10], -200, [0, 0]],
    ['past the end', tracks, [2, 190], 30, [2, 220]],
    ['into a track of unknown length', [0, 50].map(trackOf), [1, 10], -30, [1, 0]],
    ['out of a track of unknown length', [0, 50].map(trackOf), [0, 10], 300, [0, 310]],
  ])('%s', (_, all, [index, seconds], by, [toIndex, toSeconds]) => {
    const to = { index: toIndex, seconds: toSeconds }
    expect(placeAfter(all, { index: index!, seconds: seconds! }, by)).toEqual(to)
  })
})

test('The sentence is the place in a readaloud; an audiobook that follows another book’s text keeps its own', () => {
  const locator = { href: 'chapter.xhtml', type: 'application/xhtml+xml' }
  const clip = { relativeUrl: '1.mp3', start: 20, locator }
  const place = { index: 1, seconds: 25 }
  const readaloud = tracks.map((track) => ({ ...track, format: 'readaloud' as const }))
  expect(recordedLocator(readaloud, place, clip)).toBe(locator)
  expect(recordedLocator(tracks, place, clip)).toEqual({
    href: '1.mp3',
    type: 'audio/mpeg',
    locations: { fragments: ['t=25'], progression: 0.5, totalProgression: 125 / 350 },
  })
})
