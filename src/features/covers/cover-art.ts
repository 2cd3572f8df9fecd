import {
  bookOrbitCoverUrl,
  COVER_WIDTH_MAX,
  coverPixelWidth,
  getCoverUrl,
  SHOWN_COVER_SIZES,
  isWebAddress,
  resizeCoverUrl,
  squarePlexCoverUrl,
} from '#app/core/cover-addresses.ts'
import { speaksStoryteller } from '#app/database/servers/provider-facts.ts'
import { rehostPlexUrl } from '#app/lib/addresses/rehost-plex-url.ts'
import { COVER_ASPECT_RATIO } from '#app/ui/covers/cover-metrics.ts'
import type { CoverKind } from '#app/ui/covers/cover-view.tsx'
import type { CoverBook } from './entry-formats.ts'

/* Lists the addresses of a cover, and decides what to do when one fails. */

export type CoverArt = {
  /** Tried in this order. */
  sources: string[]
  /** A newer picture, to replace the shown one once it has loaded. */
  upgrade: string | null
}

type Found = string | null | undefined

function resolveCoverSources(found: { local: Found; stableRemote: Found; bustedRemote: Found }): CoverArt {
  const { local, stableRemote, bustedRemote } = found
  const sources = [...new Set([local, stableRemote].filter((address) => !!address))] as string[]
  return { sources, upgrade: bustedRemote && !sources.includes(bustedRemote) ? bustedRemote : null }
}

/** "hold" keeps the current picture, because a web address may work later. "missing" means that there is no cover. */
export function afterCoverFailure(sources: readonly string[], failed: number): 'next' | 'hold' | 'missing' {
  if (failed < sources.length - 1) return 'next'
  return sources.some(isWebAddress) ? 'hold' : 'missing'
}

export function bookCoverArt(asked: {
  book: Pick<
    CoverBook,
    | 'serverProvider'
    | 'serverBookUuid'
    | 'serverUpdatedAt'
    | 'ebookCoverUrl'
    | 'audiobookCoverUrl'
    | 'ebookCoverLocalPath'
    | 'audiobookCoverLocalPath'
  >
  kind: CoverKind
  /** The current address of the book's server. */
  baseUrl?: string | null
  dataDirectory: string | null
  /** In points. */
  displayWidth?: number
  pixelRatio: number
  /** When the cover last changed. */
  coverBust?: number
}): CoverArt {
  const { book, kind, baseUrl, dataDirectory, displayWidth, pixelRatio, coverBust } = asked
  const isAudio = kind === 'audio'
  const url = isAudio ? book.audiobookCoverUrl : book.ebookCoverUrl
  const storedPath = isAudio ? book.audiobookCoverLocalPath : book.ebookCoverLocalPath
  const isRemote = !!url && isWebAddress(url)

  const path = storedPath || (isRemote ? null : url)
  const local =
    path && dataDirectory && URL.canParse(path, dataDirectory) ? new URL(path, dataDirectory).href : null

  const rehosted = isRemote ? rehostPlexUrl(url, baseUrl) : null
  const remote = isAudio ? squarePlexCoverUrl(rehosted) : rehosted
  const sized =
    displayWidth === undefined
      ? remote && (bookOrbitCoverUrl(remote, COVER_WIDTH_MAX) ?? remote)
      : resizeCoverUrl(remote, coverPixelWidth(displayWidth, pixelRatio), isAudio ? 1 : COVER_ASPECT_RATIO)

  const serverCover = (version: string | null) =>
    baseUrl && book.serverBookUuid && speaksStoryteller(book.serverProvider)
      ? getCoverUrl(baseUrl, book.serverBookUuid, {
          ...SHOWN_COVER_SIZES[isAudio ? 'audiobook' : 'ebook'],
          version,
        })
      : null
  const updated = book.serverUpdatedAt
  return resolveCoverSources({
    local,
    stableRemote: sized ?? serverCover(updated),
    bustedRemote: coverBust === undefined ? null : (sized ?? serverCover(`${updated ?? ''}.${coverBust}`)),
  })
}
