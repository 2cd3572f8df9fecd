import type { Locator } from './locator.ts'

/** One file or place that a manifest names. */
export type ManifestLink = {
  href: string
  type?: string
  title?: string
  /** Seconds, of an audio file. */
  duration?: number
  children?: ManifestLink[]
  alternate?: ManifestLink[]
  properties?: Record<string, unknown>
}

/** What an opened book says of itself. Texts can come as a map from language to text. */
export type PublicationManifest = {
  metadata?: Record<string, unknown>
  links?: ManifestLink[]
  readingOrder?: ManifestLink[]
  resources?: ManifestLink[]
  toc?: ManifestLink[]
}

export type AudioTrack = ManifestLink & {
  bitrate?: number
  /** The track's key on a Plex server. */
  ratingKey?: string
  /** The file name of a podcast episode once it is downloaded. */
  localHref?: string
}

/**
 * The tracks of an audiobook in play order. A link of its contents is a track's `href`, "#t=" and
 * the seconds from the start of that track.
 */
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
    duration?: number
    description?: string
  }
  links?: ManifestLink[]
  readingOrder?: AudioTrack[]
  toc?: ManifestLink[]
}

/** A stretch of narration: where it lies in the audio and, if known, in the text. */
export type Clip = {
  relativeUrl: string
  /** Seconds within that file, as `end` and `duration`. */
  start: number
  end?: number
  duration?: number
  fragmentId?: string
  /** May end in "#" and a fragment. */
  textResource?: string
  locator?: Locator
}
