/** One text, or one for each language tag, the book's own language first. */
export type Localized = string | Record<string, string>

export type Contributor = { name: Localized; sortAs?: string; role?: string | string[] }

/**
 * How pages are laid out. A chapter names only what differs from the book's own `presentation`.
 * `spread`: when two pages stand side by side.
 */
export type Presentation = {
  layout?: 'reflowable' | 'fixed'
  flow?: 'auto' | 'paginated' | 'scrolled-continuous' | 'scrolled-doc'
  spread?: 'auto' | 'none' | 'landscape' | 'both'
  orientation?: 'auto' | 'landscape' | 'portrait'
}

/** A file of the book. Every `href` is decoded and relative to the book's folder, whatever the book itself wrote. */
export type Resource = {
  href: string
  /** By the package, or by the file's name where the package is plainly wrong. */
  type: string
  /** "cover", "contents". */
  rel?: string[]
  /** What to show in place of a file that no browser can show. */
  fallback?: string
}

/** One place in the reading order. The same document may stand in it twice. */
export type Chapter = Resource & {
  title?: string
  /** The narration, for those who look for it here; `properties.mediaOverlay` says the same. */
  alternate?: { href: string; type: string }[]
  /** Encrypted for the reader of one shop: nobody else can show it. */
  protected?: true
  properties?: Presentation & {
    mediaOverlay?: string
    /** The side of a spread that the page asks for. */
    page?: 'left' | 'right' | 'center'
    /** What is narrower than the page stands in its middle. */
    centered?: true
    /** False: passed over when paging, reached by links only. */
    linear?: false
  }
}

/** An entry of the table of contents; a mere heading has no `href`. */
export type ContentsEntry = { title: string; href?: string; children?: ContentsEntry[] }

/** A further list of the book, as of its pictures or tables; without a `title` where the book gives none. */
export type ContentsList = { title?: string; entries: ContentsEntry[] }

export type Manifest = {
  metadata: {
    /**
     * White space collapsed. Where the book gives a text a direction that its first letter doesn't show, the text begins
     * with an invisible direction mark, so that every label with automatic direction shows it right.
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
    /** Of the printed edition, where the manifest declares it. */
    numberOfPages?: number
    /** Seconds of narration. */
    duration?: number
    /** The way pages follow each other: as the book says, else by its language. */
    readingProgression: 'ltr' | 'rtl'
    presentation: Presentation & { viewport?: { width: number; height: number } }
    /** The book's own style classes for the narrated sentence, and for the whole page while narration plays. */
    mediaOverlay?: { activeClass?: string; playbackActiveClass?: string }
  }
  readingOrder: Chapter[]
  /** All other files that the package names. */
  resources: Resource[]
  toc: ContentsEntry[]
  /** Where the pages of the printed book begin, by their numbers. */
  pageList?: ContentsEntry[]
  /** The main parts of the book, as its cover and the start of its text. */
  landmarks?: ContentsEntry[]
  otherLists?: ContentsList[]
}

/** What the reader view asks for by the book's uuid. Not for keeping: the folder can move. */
export type OpenPublication = {
  manifest: Manifest
  /** The unpacked book: `folder + href`, each part of the path encoded, is a file's address. Ends with "/". */
  folder: string
  /** The package document's path in it. */
  packageHref: string
  /** Size in bytes of every file that is really there, by its href. */
  files: Record<string, number>
  /** How many of the book's positions lie in each chapter of the reading order. */
  positions: number[]
}
