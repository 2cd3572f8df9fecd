/** The parts of foliate-js 1.0.1 that are used. The package has no types of its own. */
declare module 'foliate-js/fixed-layout.js' {
  export class FixedLayout extends HTMLElement {}
}
declare module 'foliate-js/epubcfi.js' {
  export const fake: { fromIndex: (index: number) => string }
  export const fromRange: (range: Range) => string
  export const joinIndir: (...places: string[]) => string
}
/** Used only by the benchmark, to open a book as the library itself does. */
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
