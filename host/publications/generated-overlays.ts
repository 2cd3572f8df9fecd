import { hash } from 'node:crypto'
import type { BookFiles } from './files.ts'
import type { Chapter } from './manifest.ts'

/** Where narration made on this device keeps a chapter's audio and media overlay, without the ending. */
export const generatedNarrationPath = (chapterHref: string): string =>
  `lectern-narration/${hash('sha256', chapterHref).slice(0, 16)}`

/** The package document doesn't list these overlays: they arrive one by one, while the book is already played. */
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
