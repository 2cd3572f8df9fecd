import type { Manifest } from '#host/publications/manifest.ts'
import type { Locator } from './locator.ts'

/** What an opened book says of itself. */
export type PublicationManifest = Manifest

export type AudioTrack = {
  /** An address, or the name of a file that was downloaded. */
  href: string
  type: string
  /** Seconds. */
  duration?: number
  title?: string
  bitrate?: number
  /** The track's key on a Plex server. */
  ratingKey?: string
  /** The file name of a podcast episode once it is downloaded. */
  localHref?: string
}

/** `href` is a track's, then "#t=" and the seconds from the start of that track. */
export type AudioContentsEntry = { href: string; title?: string; children?: AudioContentsEntry[] }

/** What narration that this device records still lacks, and the voice that goes on with it. */
export type UnfinishedNarration = {
  engine: string
  voiceId: string
  /** Chapters of the text. */
  missing: string[]
  /** The book goes on after the last chapter that is recorded. */
  lacksEnd: boolean
}

/** The tracks of an audiobook in play order. */
export type AudiobookManifest = {
  '@context'?: string
  metadata?: {
    '@type'?: string
    conformsTo?: string
    title?: string
    author?: string
    narrator?: string
    publisher?: string
    language?: string
    /** Seconds. */
    duration?: number
    description?: string
    unfinished?: UnfinishedNarration
  }
  links?: { href: string; type?: string; rel?: string | string[] }[]
  /** Can be missing in what was stored: such a manifest is built anew. */
  readingOrder?: AudioTrack[]
  toc?: AudioContentsEntry[]
}

/** A stretch of narration: where it lies in the audio and, if known, in the text. */
export type Clip = {
  relativeUrl: string
  /** Seconds within that file, as `end`. */
  start: number
  end?: number
  duration?: number
  fragmentId?: string
  /** May end in "#" and a fragment. */
  textResource?: string
  locator?: Locator
  /**
   * Written to be read by the device's voice: nothing is recorded. `relativeUrl` and `start` tell where the sound goes on
   * after it; `relativeUrl` is empty in a book without any sound.
   */
  silent?: true
  /** What the sentence is, as "pagebreak" or "footnote": its own types, then those of the parts around it. */
  types?: string[]
  /**
   * The tables, lists and figures that the sentence stands in, the innermost first. Each has a name that all its
   * sentences share and no other part of the book has: whoever leaves it goes to the next clip without that name.
   */
  within?: string[]
  /** False: its chapter is reached by links only, so the narration of the others passes over it. */
  linear?: false
}
