import { isWebAddress } from '#app/core/cover-addresses.ts'
import { getLocalBookArchiveUrl } from '#app/core/files/storage-layout.ts'
import { prepareAuthorization } from '#app/core/http-authentication.ts'
import { logger } from '#app/core/logging/logger.ts'
import { isTitleOfAnother } from '#app/database/books/changed-ids.ts'
import { getBookSourceUrl } from '#app/database/servers/servers.ts'
import { deleteArchive, fetchArchive, installArchive } from '#app/features/downloads/runners/archive.ts'
import {
  type DownloadJob,
  noDownload,
  type SourceDownloader,
} from '#app/features/downloads/runners/download-job.ts'
import { bearerHeader, fileSize } from '#app/features/downloads/runners/transfer.ts'
import { readBasicCredentials } from '#app/features/sources/server-credentials.ts'
import { ExplainedError, GoneError } from '#app/lib/errors/failure-code.ts'
import { files } from '#app/platform/storage/files.ts'
import { loginFor } from './addresses.ts'
import { getOpdsAcquisitionUrl } from './download-endpoints.ts'
import { readOpdsCatalogsAgain } from './indexing/runs.ts'
import { type BearerToken, LCP_NOT_YET_MESSAGE, looksLikeLcpLicense, parseBearerToken } from './loans.ts'

type LoanHandoff = { kind: 'bearer'; token: BearerToken } | { kind: 'lcp' | 'adobe' }
const ADOBE_MESSAGE = "This book is protected with Adobe DRM. Lectern Voduro can't open protected copies yet."
const MAX_HANDOFF_BYTES = 65_536

/** A library may send a small document instead of the book. Returns null when the text is something else. */
function loanHandoffFromText(text: string): LoanHandoff | null {
  const token = parseBearerToken(text)
  if (token) return { kind: 'bearer', token }
  if (looksLikeLcpLicense(text)) return { kind: 'lcp' }
  return text.includes('<fulfillmentToken') ? { kind: 'adobe' } : null
}

async function readLoanHandoff(path: string): Promise<LoanHandoff | null> {
  if (((await fileSize(path)) ?? Infinity) > MAX_HANDOFF_BYTES) return null
  return loanHandoffFromText(await files.readText(path).catch(() => ''))
}

async function isWebPage(path: string): Promise<boolean> {
  const { handle, size } = await files.openToRead(path)
  const start = await files.read(handle, 0, Math.min(size, 64)).finally(() => files.close(handle))
  return new TextDecoder().decode(start).trimStart().startsWith('<')
}

async function catalogHeaders({ server, tags }: DownloadJob, url: string): Promise<Record<string, string>> {
  const stored = await readBasicCredentials(server)
  const login = loginFor(url, server.baseUrl, stored)
  if (!login) {
    tags['download.auth'] = server.username && !stored ? 'no-password' : 'none'
    return {}
  }
  const authorization = await prepareAuthorization(url, login)
  tags['download.auth'] = /^digest\s/i.test(authorization) ? 'digest' : 'basic'
  return { Authorization: authorization }
}

async function fetchFrom(url: string, job: DownloadJob): Promise<void> {
  const { bookUuid, format, logPrefix } = job
  job.stage = 'resolving_server'
  const headers = await catalogHeaders(job, url)
  logger.info(`${logPrefix} HTTP GET ${url}`)
  await fetchArchive(job, { url, headers, namedBy: '' })

  job.stage = 'reading_loan_handoff'
  const archive = getLocalBookArchiveUrl(bookUuid, format)
  const handoff = await readLoanHandoff(archive)
  if (handoff) {
    await deleteArchive(job)
    if (handoff.kind !== 'bearer')
      throw new ExplainedError('refused', handoff.kind === 'lcp' ? LCP_NOT_YET_MESSAGE : ADOBE_MESSAGE)
    const { location, accessToken } = handoff.token
    logger.info(`${logPrefix} following the library's download token to ${URL.parse(location)?.origin}`)
    await fetchArchive(
      job,
      { url: location, headers: bearerHeader(accessToken), namedBy: '' },
      'downloading_loan',
    )
  }
  if (await isWebPage(archive)) {
    await deleteArchive(job)
    throw new ExplainedError(
      'signInNeeded',
      'The catalog sent a web page instead of the book. You may need to sign in to it again.',
    )
  }
  await installArchive(job)
}

class OtherBookError extends GoneError {}

async function fetchOpdsBook(job: DownloadJob): Promise<void> {
  const { bookUuid, format, server, dispatch } = job
  async function readUrl(chosen: string | null = null): Promise<string> {
    job.stage = 'resolving_acquisition_url'
    const url = chosen ?? (await getBookSourceUrl(bookUuid, format))
    if (url && isWebAddress(url)) return url
    throw noDownload(`No acquisition URL found for OPDS book ${bookUuid} (${format})`)
  }
  job.checkTitle = async (title) => {
    if (await isTitleOfAnother(title, { bookUuid, serverUuid: server.uuid }, 'opdsEntryId'))
      throw new OtherBookError(`The catalog sent “${title}”.`)
  }
  try {
    await fetchFrom(await readUrl(getOpdsAcquisitionUrl(job)), job)
  } catch (error) {
    if (!(error instanceof OtherBookError)) throw error
    // A catalog that was set up anew gives its addresses to other books. Whatever it names now is the book's file
    await readOpdsCatalogsAgain(server.uuid, dispatch)
    job.checkTitle = undefined
    await fetchFrom(await readUrl(), job)
  }
}

export const opdsDownloader: SourceDownloader = {
  source: 'opds',
  logPrefix: '[opdsDownloadListener]',
  async accept(request) {
    const format = request.format === 'audiobook' ? 'audiobook' : 'ebook'
    const url = await getBookSourceUrl(request.bookUuid, format)
    return url ? { format } : { error: 'No download URL found for this book.' }
  },
  fetch: fetchOpdsBook,
}
