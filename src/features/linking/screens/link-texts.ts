import type { BookFormat } from '#app/database/schema.ts'
import { serverColorHex } from '#app/database/servers/server-colors.ts'
import { sourceDisplayName } from '#app/features/library/source-names.ts'
import type { CandidateSummary } from '#app/features/linking/matching/proposals.ts'

type Formats = Pick<CandidateSummary, 'hasEbook' | 'hasAudiobook' | 'hasReadaloud'>
type Copy = Formats & Pick<CandidateSummary, 'serverName' | 'provider' | 'serverColor'>

export function formatWord({ hasEbook, hasAudiobook, hasReadaloud }: Formats): string {
  if (hasReadaloud) return 'readaloud'
  if (hasEbook) return hasAudiobook ? 'ebook and audiobook' : 'ebook'
  return hasAudiobook ? 'audiobook' : 'book'
}

export const copyLabel = (copy: Copy): string => `${sourceDisplayName(copy)} · ${formatWord(copy)}`
export const copyColor = ({ provider, serverColor }: Copy): string =>
  serverColorHex({ provider, color: serverColor })

/** Returns the format that the other version most likely has. */
export const defaultOtherFormat = (own: Formats | undefined): BookFormat =>
  own?.hasEbook && !own.hasAudiobook && !own.hasReadaloud ? 'audiobook' : 'ebook'

/** Returns a warning to show before the two are linked. It never prevents the link. */
export function pairWarning(
  own: (Formats & { serverUuid: string | null }) | undefined,
  other: Formats & { serverUuid: string | null },
): string | null {
  if (!own) return null
  if (own.serverUuid && own.serverUuid === other.serverUuid)
    return 'Both copies are on the same server. That is fine for two files of one book; if these are two different books, keep them apart.'
  const complementary =
    (own.hasEbook && other.hasAudiobook && !other.hasEbook) ||
    (own.hasAudiobook && other.hasEbook && !other.hasAudiobook)
  if (complementary) return null
  if ([own, other].every((copy) => copy.hasAudiobook || copy.hasReadaloud))
    return 'This links two audiobooks. Fine for two copies of one recording; not for two books.'
  if ([own, other].every((copy) => copy.hasEbook || copy.hasReadaloud))
    return 'This links two ebooks. Fine for two copies of one edition; not for two books.'
  return null
}
