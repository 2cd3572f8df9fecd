export type DisplayFeatures = {
  /** The fold between two halves. */
  hinge: { status: 'closed' | 'partiallyOpen' | 'fullyOpen' } | null
  regions: readonly DisplayRegion[]
  /** Where the system draws its bars as a column. */
  verticalBarEdge: string
}
export type DisplayRegion = {
  /** The seam between two screens, or something that covers a part of one, such as a camera. */
  kind: 'division' | 'occlusion'
  isActive: boolean
  frame: { x: number; y: number; width: number; height: number }
}
export type DisplayModule = {
  modelIdentifier: string
  getSnapshot: () => Promise<DisplayFeatures>
  onChange: (listener: (features: DisplayFeatures) => void) => void
  refreshStatusBarAppearance: () => Promise<void>
}

/** A computer's screen has no such features. */
export const displayModule: DisplayModule | undefined = undefined as DisplayModule | undefined

type OuterCoverContent = {
  uri: string | null
  headers?: Record<string, string>
  title: string
  author: string | null
}
/** Shows a book's cover on the outer display of a dual-screen phone. */
type OuterCoverModule = {
  isSupported: boolean
  /** Resolves to "started" when the cover is shown. */
  start: (content: OuterCoverContent) => Promise<string>
  update: (content: OuterCoverContent) => void
  stop: () => void
}
export const outerCoverModule = undefined as OuterCoverModule | undefined
