import { uniq } from 'es-toolkit/array'
import { logger } from '#app/core/logging/logger.ts'
import type { MetadataFill } from '#app/features/metadata/fills.ts'
import { handMatchOutcomeToSheet, whenMatchSheetCloses } from '#app/features/metadata/match-sheet.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { finiteOrNull } from '#app/lib/json/finite-or-null.ts'
import { hardcoverAccessToken } from '#app/services/hardcover/sign-in.ts'
import { HARDCOVER_NO_MATCH_TEXT, hardcoverErrorText, hardcoverQuery } from './client.ts'
import { type BookProviderLink, findLinkedUserBook, forgetMatches, loadMatchableEntry } from './links.ts'
import { existingLink, matchEntry } from './matcher.ts'

type Maybe<Fields> = { [Key in keyof Fields]?: Fields[Key] | null }
type Shared = Maybe<{
  title: string
  subtitle: string
  release_date: string
  pages: number
  image: { url?: string }
}>
type Book = Shared &
  Maybe<{
    description: string
    contributions: Maybe<{ contribution: string; author: { name?: string } }>[]
    book_series: Maybe<{ position: number; series: { name?: string } }>[]
    default_audio_edition_id: number
    default_ebook_edition_id: number
  }>
type Edition = Shared & { id: number } & Maybe<{
    isbn_13: string
    asin: string
    reading_format_id: number
    publisher: { name?: string }
    language: { language?: string }
  }>
type PreferredFormat = 'audio' | 'ebook'
type FillRequest = { bookUuid: string; preferFormat: PreferredFormat; openMatchSheet: () => void }

const AUDIO_FORMAT_ID = 2
const BOOK_QUERY =
  'query($id: Int!) { books(where: { id: { _eq: $id } }) { id title subtitle description release_date pages image { url } contributions { contribution author { name } } book_series { position series { name } } default_audio_edition_id default_ebook_edition_id } }'
const EDITIONS_QUERY =
  'query($ids: [Int!]!) { editions(where: { id: { _in: $ids } }) { id title subtitle isbn_13 asin pages release_date reading_format_id publisher { name } language { language } image { url } } }'

export function fillFromEditions(
  book: Book,
  editions: readonly Edition[],
  chosenId?: number | null,
): MetadataFill {
  const edition = (id?: number | null) => editions.find((one) => one.id === id)
  const chosen = edition(chosenId)
  const isAudio = chosen?.reading_format_id === AUDIO_FORMAT_ID
  const imageOf = (...candidates: (Shared | false | undefined)[]) =>
    candidates.map((one) => one && one.image?.url).find(Boolean) || null
  const people = (role: RegExp) =>
    (book.contributions ?? []).flatMap(({ contribution, author }) =>
      author?.name && role.test(contribution ?? '') ? [author.name] : [],
    )
  return {
    title: chosen?.title ?? book.title ?? null,
    subtitle: chosen?.subtitle ?? book.subtitle ?? null,
    description: book.description ?? null,
    authors: people(/^(author|writer)?$/i),
    narrators: people(/narrat/i),
    series: (book.book_series ?? []).flatMap(({ series, position }) =>
      series?.name ? [{ name: series.name, position: position ?? null }] : [],
    ),
    releaseDate: chosen?.release_date ?? book.release_date ?? null,
    pages: chosen?.pages ?? book.pages ?? null,
    coverUrls: {
      ebook: imageOf(!isAudio && chosen, edition(book.default_ebook_edition_id), book),
      audiobook: imageOf(isAudio && chosen, edition(book.default_audio_edition_id)),
    },
    isbn13: chosen?.isbn_13 ?? null,
    asin: chosen?.asin ?? null,
    language: chosen?.language?.language ?? null,
    publisher: chosen?.publisher?.name ?? null,
    editionId: chosen?.id ?? null,
  }
}

async function fetchHardcoverFill(
  token: string,
  { providerBookId, providerEditionId }: BookProviderLink,
  preferFormat: PreferredFormat,
): Promise<MetadataFill | null> {
  const id = finiteOrNull(providerBookId)
  if (id === null) return null
  const book = (await hardcoverQuery<{ books?: Book[] }>(token, BOOK_QUERY, { id })).data?.books?.[0]
  if (!book) return null
  const defaults = { audio: book.default_audio_edition_id, ebook: book.default_ebook_edition_id }
  const chosenId = finiteOrNull(providerEditionId) ?? defaults[preferFormat]
  const ids = uniq([chosenId, defaults.audio, defaults.ebook].filter((one) => typeof one === 'number'))
  const answer = ids.length
    ? await hardcoverQuery<{ editions?: Edition[] }>(token, EDITIONS_QUERY, { ids })
    : null
  return fillFromEditions(book, answer?.data?.editions ?? [], chosenId)
}

async function hardcoverFillStep(
  request: FillRequest,
  afterSheet: boolean,
  mayMatchAgain = true,
): Promise<MetadataFill | 'no-match' | 'dismissed'> {
  const { bookUuid, preferFormat } = request
  const entry = await loadMatchableEntry(bookUuid)
  if (!entry) throw new Error("This book can't be matched.")
  const token = await hardcoverAccessToken()
  if (!token) throw new Error('Connect Hardcover in Settings first.')
  let link = await existingLink(entry.keys)
  if (!link) {
    if (afterSheet) return 'dismissed'
    const outcome = await matchEntry(token, entry)
    if (outcome.kind === 'no-candidates') return 'no-match'
    if (outcome.kind === 'needs-confirm') {
      handMatchOutcomeToSheet(bookUuid, outcome)
      const closed = whenMatchSheetCloses(bookUuid)
      request.openMatchSheet()
      await closed
      return hardcoverFillStep(request, true, mayMatchAgain)
    }
    link = outcome.link
  }
  const fill = await fetchHardcoverFill(token, link, preferFormat)
  if (fill || !mayMatchAgain || finiteOrNull(link.providerBookId) === null) return fill ?? 'no-match'
  // Hardcover has merged the book into another one, to which the match follows the user's entry, or has deleted it
  if ((await findLinkedUserBook(token, link)).isGone) await forgetMatches(link)
  return hardcoverFillStep(request, false, false)
}

/**
 * Returns Hardcover's details of a book, which is matched first if necessary. Returns null when the user closed the
 * match screen without choosing. Rejects with a message for the user.
 */
export async function findHardcoverFill(request: FillRequest): Promise<MetadataFill | null> {
  const result = await hardcoverFillStep(request, false).catch((error: unknown) => {
    logger.warn(`[metadata-edit] Fill from Hardcover failed: ${syncErrorMessage(error)}`)
    throw new Error(hardcoverErrorText(error), { cause: error })
  })
  if (result === 'no-match') throw new Error(HARDCOVER_NO_MATCH_TEXT)
  return result === 'dismissed' ? null : result
}
