/* The parts of an Audiobookshelf server's answers that the app reads. A missing value can be absent, null or "". */

type Maybe<T> = T | null | undefined

type AbsPermissions = { update?: boolean; download?: boolean }
export type AbsUserAnswer = {
  user?: {
    id?: Maybe<string>
    /** Never expires. Newer servers may no longer accept it. */
    token?: Maybe<string>
    accessToken?: Maybe<string>
    permissions?: AbsPermissions
  }
  userDefaultLibraryId?: Maybe<string>
}
export type AbsLibrary = { id: string; name: string; mediaType: string }
export type AbsPage<Entry> = { results: Entry[]; total: number }

export type AbsAudioFile = {
  index: number
  /** Changes when the file is replaced on the server's disk. */
  ino: string
  mimeType?: Maybe<string>
  duration?: Maybe<number>
  /** The server's owner has excluded the file from the book. */
  exclude?: boolean
  metadata: { filename: string; ext?: Maybe<string>; size?: Maybe<number> }
}
export type AbsChapter = { start: number; end: number; title?: Maybe<string> }
type AbsSeriesEntry = { name?: Maybe<string>; sequence?: Maybe<string> }

type TextMember =
  | 'title'
  | 'subtitle'
  | 'description'
  | 'language'
  | 'publishedDate'
  | 'publishedYear'
  | 'publisher'
  | 'authorName'
  | 'narratorName'
  | 'seriesName'
  | 'isbn'
  | 'asin'
  // For podcasts
  | 'author'
  | 'feedUrl'
  | 'type'
export type AbsMetadata = { [Member in TextMember]?: Maybe<string> } & {
  /** One record instead of a list when the items were filtered by series. */
  series?: Maybe<AbsSeriesEntry[] | AbsSeriesEntry>
  explicit?: boolean
}

export type AbsEpisode = {
  [
    Member in 'guid' | 'title' | 'subtitle' | 'description' | 'pubDate' | 'season' | 'episode' | 'episodeType'
  ]?: Maybe<string>
} & {
  id: string
  publishedAt?: Maybe<number>
  duration?: Maybe<number>
  size?: Maybe<number>
  enclosure?: Maybe<{ type?: Maybe<string> }>
  audioFile?: Maybe<AbsAudioFile>
  chapters?: Maybe<AbsChapter[]>
}

/** A book or a podcast show. Files, chapters and episodes are included only in the expanded item. */
export type AbsItem = {
  id: string
  mediaType?: string
  updatedAt?: number
  addedAt?: number
  /** Its folder isn't on the server's disk any more. */
  isMissing?: boolean
  media: {
    metadata: AbsMetadata
    coverPath?: Maybe<string>
    size?: Maybe<number>
    duration?: Maybe<number>
    numAudioFiles?: number
    numEpisodes?: number
    audioFiles?: AbsAudioFile[]
    chapters?: AbsChapter[]
    episodes?: AbsEpisode[]
  }
}

export type AbsSeries = { id: string; name: string; books?: unknown[] }
export type AbsAuthor = {
  id: string
  name: string
  numBooks?: number
  imagePath?: Maybe<string>
  description?: Maybe<string>
}
export type AbsFilterData = { series?: { name: string }[]; genres?: string[]; narrators?: string[] }

export type AbsProgress = {
  episodeId?: Maybe<string>
  lastUpdate?: Maybe<number>
  isFinished?: boolean
  progress?: Maybe<number>
  currentTime?: Maybe<number>
  duration?: Maybe<number>
  ebookProgress?: Maybe<number>
}
