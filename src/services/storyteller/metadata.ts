import { logger } from '#app/core/logging/logger.ts'
import { reportableError } from '#app/core/reporting/reportable-error.ts'
import { type EntryBook, getBook } from '#app/database/entries/entry-books.ts'
import {
  coverFormatsOf,
  coverFormPart,
  coversFor,
  orEbookCover,
  type PendingCovers,
} from '#app/features/metadata/covers.ts'
import {
  DEFAULT_LABELS,
  EDITABLE_IDENTIFIER_KINDS,
  FIELDS_WITHOUT_PUBLISHER,
  FULL_DATE,
  type MetadataEditAdapter,
} from '#app/features/metadata/draft.ts'
import { readSavedBook } from '#app/features/metadata/save-errors.ts'
import { metadataEditAccess } from '#app/features/metadata/targets.ts'
import { readServerToken } from '#app/features/sources/server-credentials.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import { httpError } from '#app/lib/errors/failure-code.ts'
import { recordOf, stringOf } from '#app/lib/json/loose-json.ts'
import { countOf } from '#app/lib/text/format.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { readTabValue, writeTabValue } from '#app/platform/storage/tab-storage.ts'
import type { MetadataSource } from '#app/services/providers.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { adoptServerBookQuietly } from './adopt-books.ts'
import {
  buildStorytellerUpdate,
  draftFromStorytellerBook,
  readExistingIdentifiers,
  storytellerIsProcessing,
  storytellerMissingFormats,
  type StorytellerUpdate,
} from './metadata-update.ts'
import { refreshPermissions } from './permission-refresh.ts'
import { serverApi } from './server-api.ts'
import { readJson, signedInRequest, type StorytellerSession } from './signed-in-request.ts'
import { bookPath } from './urls.ts'

type CoverPart = [name: string, file: ReturnType<typeof coverFormPart>]

/**
 * After an update, the server rewrites the book's files for up to this time. Another rename before that can lose them.
 */
const STORYTELLER_REWRITE_SETTLE_MS = 600_000
const RENAME_CHECK_DELAY_MS = 45_000
const saveKey = (serverUuid: string, bookId: string) => `storytellerSave:${serverUuid}:${bookId}`

export const recordStorytellerSave = (serverUuid: string, bookId: string, now = Date.now()): void =>
  writeTabValue(saveKey(serverUuid, bookId), now)
export function storytellerTitleWaitMinutes(serverUuid: string, bookId: string, now = Date.now()): number {
  const last = readTabValue<number>(saveKey(serverUuid, bookId)) ?? -Infinity
  return Math.max(0, Math.ceil((STORYTELLER_REWRITE_SETTLE_MS - (now - last)) / 60_000))
}

const fetchIdentifierTypes = (session: StorytellerSession): Promise<unknown> =>
  readJson(session, '/identifiers')

async function putStorytellerMetadata(
  session: StorytellerSession,
  bookId: string,
  { fields, parts }: StorytellerUpdate,
  covers: readonly CoverPart[],
): Promise<void> {
  const form = [
    ...fields.map((field): [string, string] => ['fields', field]),
    ...parts.map(({ name, value }): [string, string] => [name, value]),
    ...covers,
  ]
  const response = await signedInRequest(session, bookPath(bookId), { method: 'PUT', form })
  const answer: unknown = await response.json().catch(() => null)
  if (response.ok) return logger.info('[metadata-edit] storyteller updated', { bookId, fields })
  const { status } = response
  logger.warn('[metadata-edit] storyteller PUT failed', { status, fields })
  throw httpError(stringOf(recordOf(answer).message) || `Storyteller refused the update (${status})`, status)
}

function checkFilesAfterRename(session: StorytellerSession, bookId: string, title: string): void {
  async function check() {
    const missing = storytellerMissingFormats(await readJson(session, bookPath(bookId)))
    if (!missing.length) return
    logger.error(
      '[metadata-edit] storyteller lost files after a rename',
      reportableError('StorytellerLostFiles', 'files missing after a title change', {
        tags: { 'storyteller.missing_format': missing.toSorted().join('+') },
      }),
    )
    await showAlert(
      'Storyteller lost track of a file',
      `After the title change, Storyteller reports the ${missing.join(' and ')} of "${title}" as missing. The files are usually still on the server, in the book's new folder; Storyteller's own book page can replace the file.`,
    )
  }
  const warn = (error: unknown) =>
    logger.warn('[metadata-edit] check after rename failed', { error: errorText(error) })
  setTimeout(() => void check().catch(warn), RENAME_CHECK_DELAY_MS)
}

function storytellerAdapter(
  local: EntryBook,
  serverUuid: string,
  session: StorytellerSession,
  bookId: string,
): MetadataEditAdapter {
  let serverBook: unknown
  const coverFormats = async () => orEbookCover(coverFormatsOf((await getBook(local.uuid)) ?? local))
  const storytellerCoverParts = async (covers: PendingCovers = {}): Promise<CoverPart[]> =>
    coversFor(covers, await coverFormats()).map(({ format, cover }) => [
      format === 'ebook' ? 'textCover' : 'audioCover',
      coverFormPart(cover),
    ])

  function requireRenameIsSafe() {
    const minutes = storytellerTitleWaitMinutes(serverUuid, bookId)
    if (minutes > 0)
      throw new Error(
        `Storyteller is still rewriting this book's files from your last change. Change the title again in about ${countOf(minutes, 'minute')}.`,
      )
    if (storytellerIsProcessing(serverBook))
      throw new Error(
        "Storyteller is processing this book's readaloud. Change the title once it has finished.",
      )
  }

  async function send(update: StorytellerUpdate, covers: CoverPart[], dispatch: AppDispatch) {
    await putStorytellerMetadata(session, bookId, update, covers)
    recordStorytellerSave(serverUuid, bookId)
    if (update.fields.includes('title')) checkFilesAfterRename(session, bookId, local.title)
    const reread = serverApi.endpoints.getBook.initiate(
      { serverUuid, bookUuid: bookId },
      { forceRefetch: true, subscribe: false },
    )
    // The query imports only its first answer into the library
    const adopt = async () => adoptServerBookQuietly(await dispatch(reread).unwrap(), serverUuid, dispatch)
    await readSavedBook(serverUuid, adopt)
  }

  return {
    ...DEFAULT_LABELS,
    providerName: 'Storyteller',
    supports: new Set([...FIELDS_WITHOUT_PUBLISHER, ...EDITABLE_IDENTIFIER_KINDS]),
    dateShape: FULL_DATE,
    async load() {
      serverBook = await readJson(session, bookPath(bookId))
      const ofFiles = readExistingIdentifiers(serverBook).filter(({ file, kind }) => file && kind)
      return {
        original: draftFromStorytellerBook(serverBook),
        fileIdentifiers: ofFiles.map(({ kind, value }) => ({ kind, value })),
        hasAudio: Boolean(local.audiobook) || ofFiles.some(({ file }) => file?.audiobookUuid),
        coverFormats: await coverFormats(),
      }
    },
    async save(original, draft, dispatch, covers) {
      const types = await fetchIdentifierTypes(session)
      const update = buildStorytellerUpdate(original, draft, serverBook, types)
      const parts = await storytellerCoverParts(covers)
      if (!update.fields.length && !parts.length) return 'nothing'
      if (update.fields.includes('title')) requireRenameIsSafe()
      await send(update, parts, dispatch)
      return 'saved'
    },
  }
}

export const storytellerMetadata: MetadataSource = {
  refreshAccess: ({ uuid }, dispatch) => refreshPermissions(uuid, dispatch, { always: true }),
  async adapter(server, book) {
    if (!book.serverBookUuid) return { error: 'This book has no server id.' }
    const token = await readServerToken(server.uuid)
    if (!token) return { error: 'Sign in to this server again to edit.' }
    if (!metadataEditAccess(server).canEdit) return { error: "Your account can't edit books on this server." }
    const session = { baseUrl: server.baseUrl, token }
    return storytellerAdapter(book, server.uuid, session, book.serverBookUuid)
  },
}
