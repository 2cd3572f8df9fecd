import { upperFirst } from 'es-toolkit/string'
import type { BookLinkMember } from '#app/database/links/book-link-state.ts'
import { FORMAT_ORDER, FORMAT_WORD } from '#app/features/library/format-texts.ts'
import { sourceDisplayName } from '#app/features/library/source-names.ts'

export type LinkedCopy = Pick<
  BookLinkMember,
  | 'bookKey'
  | 'title'
  | 'serverName'
  | 'provider'
  | 'serverColor'
  | 'hasReadaloud'
  | 'hasEbook'
  | 'hasAudiobook'
>

const HAS_FORMAT = { readaloud: 'hasReadaloud', ebook: 'hasEbook', audiobook: 'hasAudiobook' } as const
const formatsOf = (copy: LinkedCopy) => FORMAT_ORDER.filter((format) => copy[HAS_FORMAT[format]])

export const formatLine = (copy: LinkedCopy): string =>
  formatsOf(copy)
    .map((format) => FORMAT_WORD[format])
    .join(' · ') || 'No formats'

/** Returns a text such as "ebook and audiobook from Plex". */
export function versionPhrase(copy: LinkedCopy): string {
  const formats = formatsOf(copy)
  const words = [formats.slice(0, -1).join(', '), formats.at(-1)].filter(Boolean).join(' and ')
  return `${words || 'version'} from ${sourceDisplayName(copy)}`
}
export const versionLabel = (copy: LinkedCopy): string => upperFirst(versionPhrase(copy))
