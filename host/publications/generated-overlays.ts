import { hash } from 'node:crypto'
import { GENERATED_AUDIO } from '#app/lib/publication/hrefs.ts'
import type { BookFiles } from './files.ts'
import type { Chapter } from './manifest.ts'

/** Returns the path, without the extension, of the audio and media overlay that this device generates for a chapter. */
export const generatedNarrationPath = (chapterHref: string): string =>
  GENERATED_AUDIO + hash('sha256', chapterHref).slice(0, 16)

/**
 * Adds the generated overlays to their chapters. The package document doesn't list them, because they are added one by
 * one while the book is already being played.
 */
export const withGeneratedOverlays = (files: BookFiles, readingOrder: Chapter[]): Chapter[] =>
  readingOrder.map((chapter) => {
    const mediaOverlay = `${generatedNarrationPath(chapter.href)}.smil`
    if (!files.sizes.has(mediaOverlay)) return chapter
    return {
      ...chapter,
      alternate: [{ href: mediaOverlay, type: 'application/smil+xml' }],
      properties: { ...chapter.properties, mediaOverlay },
    }
  })
