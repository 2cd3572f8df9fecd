/** What we use of foliate-js 1.0.1, which brings no types of its own. */
declare module 'foliate-js/paginator.js' {
  export class Paginator extends HTMLElement {}
}
declare module 'foliate-js/fixed-layout.js' {
  export class FixedLayout extends HTMLElement {}
}
declare module 'foliate-js/epubcfi.js' {
  export const fake: { fromIndex: (index: number) => string }
  export const fromRange: (range: Range) => string
  export const joinIndir: (...places: string[]) => string
}
/** Only its measure: the library's own way to open a book. */
declare module 'foliate-js/epub.js' {
  export class EPUB {
    constructor(loader: {
      loadText: (path: string) => Promise<string | null>
      loadBlob: (path: string) => Promise<Blob | null>
      getSize: (path: string) => number
    })
    init(): Promise<this>
  }
}
declare module 'foliate-js/view.js' {}
