/** One text, or one for each language, the book's own language first. */
export type Localized = string | Record<string, string>

export type Contributor = { name: Localized; sortAs?: string; role?: string | string[] }

/**
 * The layout of the pages. A chapter contains only the values that differ from the book's. `spread` says when two pages
 * are shown side by side.
 */
export type Presentation = {
  layout?: 'reflowable' | 'fixed'
  flow?: 'auto' | 'paginated' | 'scrolled-continuous' | 'scrolled-doc'
  spread?: 'auto' | 'none' | 'landscape' | 'both'
  orientation?: 'auto' | 'landscape' | 'portrait'
}

/** A file of the book. Every `href` is decoded and relative to the book's folder. */
export type Resource = {
  href: string
  /** The type from the package document, or from the file's name if that is obviously wrong. */
  type: string
  /** Such as "cover" or "contents". */
  rel?: string[]
  /** What to show instead of a file that browsers can't show. */
  fallback?: string
}

/** An item in the reading order. The same document may occur twice. */
export type Chapter = Resource & {
  title?: string
  /** The media overlay. `properties.mediaOverlay` contains it too. */
  alternate?: { href: string; type: string }[]
  /** Encrypted by a shop, so it can't be shown. */
  protected?: true
  properties?: Presentation & {
    mediaOverlay?: string
    /** The side of a spread on which the page must be. */
    page?: 'left' | 'right' | 'center'
    /** Narrower content is centred on the page. */
    centered?: true
    /** False means that paging skips it, and only links lead to it. */
    linear?: false
  }
}

/** An entry of the table of contents. One without `href` is only a heading. */
export type ContentsEntry = { title: string; href?: string; children?: ContentsEntry[] }

/** Another list of the book, such as of its pictures or tables. Without a `title` if the book has none. */
type ContentsList = { title?: string; entries: ContentsEntry[] }

export type Manifest = {
  metadata: {
    /**
     * The title with white space collapsed. If the book sets a text direction that the first letter doesn't show, the
     * title begins with an invisible direction mark, so that labels with automatic direction show it correctly.
     */
    title: Localized
    subtitle?: Localized
    description?: string
    identifier?: string
    language?: string | string[]
    published?: string
    modified?: string
    publisher?: string[]
    author?: Contributor[]
    narrator?: Contributor[]
    translator?: Contributor[]
    contributor?: Contributor[]
    subject?: string[]
    belongsTo?: { series?: { name: string; position?: number }[] }
    /** The number of pages of the printed edition, if the book contains it. */
    numberOfPages?: number
    /** The length of the narration in seconds. */
    duration?: number
    /** The direction of the pages, from the book, else from its language. */
    readingProgression: 'ltr' | 'rtl'
    presentation: Presentation & { viewport?: { width: number; height: number } }
    /** The book's CSS classes for the spoken sentence, and for the whole page while narration plays. */
    mediaOverlay?: { activeClass?: string; playbackActiveClass?: string }
  }
  readingOrder: Chapter[]
  /** All other files in the package document. */
  resources: Resource[]
  toc: ContentsEntry[]
  /** Where the pages of the printed book begin. */
  pageList?: ContentsEntry[]
  /** The main parts of the book, such as its cover and the start of its text. */
  landmarks?: ContentsEntry[]
  otherLists?: ContentsList[]
}

/** What the reader gets when it opens a book by its uuid. Don't store it, because the folder can move. */
export type OpenPublication = {
  manifest: Manifest
  /**
   * The unpacked book's folder, which ends with "/". `folder + href` is the address of a file, with each part of the
   * path encoded.
   */
  folder: string
  /** The path of the package document in the folder. */
  packageHref: string
  /** The size in bytes of every existing file that may be shown, by its href. */
  files: Record<string, number>
  /** The number of positions in each chapter of the reading order. */
  positions: number[]
}
