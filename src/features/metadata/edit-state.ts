import type { PendingCovers } from './covers.ts'
import type { LoadedMetadata, MetadataDraft, MetadataEditAdapter } from './draft.ts'
import type { FillProposalRow, MetadataFill } from './fills.ts'

export type FillSource = { bookUuid: string; name: string }
/** A copy whose metadata was loaded. */
export type LoadedCopy = { adapter: MetadataEditAdapter; loaded: LoadedMetadata; fillSources: FillSource[] }
type LoadState = { kind: 'loading' } | ({ kind: 'ready' } & LoadedCopy) | { kind: 'error'; message: string }

/** The state of one edit. A reload starts with a new one. */
export type Edit = {
  loadKey: string
  state: LoadState
  draft?: MetadataDraft
  /** Increased when a fill replaces the draft, so that the form's fields take over the new values. */
  draftGeneration: number
  pendingCovers: PendingCovers
  /** Covers that came with the latest fill. */
  coverOffer?: { source: string; urls: MetadataFill['coverUrls'] }
  /** Values of another source, for the user to choose from. */
  fill?: { source: string; sourceTitle: string; next: MetadataDraft; rows: FillProposalRow[] }
  /** The source that is being asked for values. */
  fillingFrom?: string
  saving?: boolean
}
/** Changes the edit, unless it has been loaded again. */
export type UpdateEdit = (change: Partial<Edit> | ((current: Edit) => Partial<Edit>)) => void

export const newEdit = (loadKey: string): Edit => ({
  loadKey,
  state: { kind: 'loading' },
  draftGeneration: 0,
  pendingCovers: {},
})

/** The copy and its draft, once they are loaded. */
export const loadedCopyOf = ({ state, draft }: Edit): (LoadedCopy & { draft: MetadataDraft }) | null =>
  state.kind === 'ready' && draft ? { ...state, draft } : null
