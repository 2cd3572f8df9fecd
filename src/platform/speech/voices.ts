/** "apple" is the system's own speech, whoever made the system. The others are neural voices. */
export type NarrationEngine = 'apple' | 'kokoro' | 'supertonic' | 'piper' | 'pocket'

export type TtsVoice = {
  id: string
  name: string
  /** Subtags are joined by "-" or "_". */
  language: string
  /** All languages of the voice, if it has several. */
  languages?: readonly string[]
  engine: NarrationEngine
  quality?: string | null
  /** For the system engine: its own voice, the user's personal voice, or one that another app added. */
  source?: 'apple' | 'personal' | 'app' | null
  novelty?: boolean | null
  /** False when the voice's model isn't on the device. */
  downloaded?: boolean | null
  gender?: 'male' | 'female' | null
}

export type SpeakVoice = {
  engine: NarrationEngine
  voiceId: string | null
  language: string | null
  rate: number
}

/** The data that the system's media controls show while a book is read aloud. */
export type NowPlayingCard = { title: string; author: string | null }

/** One download: a voice of a neural engine, all of its voices, or the language model that finds who speaks. */
export type TtsModelPackage = {
  key: string
  title: string
  /** Null for the language model. */
  engine: NarrationEngine | null
  present: boolean
  partial: boolean
  sizeBytes: number
  approxBytes: number
  /** Packages of one engine may share files. */
  fileKeys: string[]
}
/** `progress` runs from 0 to 1. */
export type TtsDownloadProgress = { progress: number; bytesDone?: number; bytesTotal?: number }
