import type { Manifest } from '#host/publications/manifest.ts'
import type { Locator } from './locator.ts'

/** The manifest of an opened book. */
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

type NarrationVoice = { engine: string; voiceId: string }
/** What a narration that is recorded on this device still lacks, and the voice that continues it. */
type UnfinishedNarration = NarrationVoice & {
  /** The chapters that aren't recorded yet. */
  missing: string[]
  /** Whether more chapters follow the last recorded one. */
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
    /** The voice of a narration that was recorded on this device. */
    narratedBy?: NarrationVoice
    unfinished?: UnfinishedNarration
  }
  links?: { href: string; type?: string; rel?: string | string[] }[]
  /** Can be missing in stored manifests, which are then built again. */
  readingOrder?: AudioTrack[]
  /** Other files, such as the cover. */
  resources?: { href: string; rel?: string[] }[]
  toc?: AudioContentsEntry[]
}

/** A passage of the narration: its place in the audio and, if known, in the text. */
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
   * Not recorded: the device's voice reads the text. `relativeUrl` and `start` say where the audio continues after it;
   * `relativeUrl` is empty in a book without audio.
   */
  silent?: true
  /** What the sentence is, such as "pagebreak" or "footnote": its own types, then those of the elements around it. */
  types?: string[]
  /**
   * The names of the tables, lists and figures around the sentence, the innermost first. All sentences in one share its
   * name, so that the player can skip it.
   */
  within?: string[]
  /** False for a chapter that only links lead to. The narration skips it. */
  linear?: false
}
