import { logger } from '#app/core/logging/logger.ts'
import { getServer } from '#app/database/servers/servers.ts'
import { readServerToken } from '#app/features/sources/server-credentials.ts'
import { errorText } from '#app/lib/error-text.ts'
import { httpError, httpStatusOf } from '#app/lib/failure-code.ts'
import { deviceFetch } from '#app/platform/network.ts'
import {
  type IdentifierAddition,
  type IdentifierHolder,
  planIdentifierWrite,
  uploadIdentifierAdditions,
} from './identifier-plan.ts'
import { parseStorytellerPermissions } from './permissions.ts'
import { bookPath, storytellerApiUrl } from './urls.ts'

type IdentifierWriteResult =
  | { status: 'skipped'; reason: string }
  | { status: 'failed'; httpStatus: number | null }
  | { status: 'written'; added: IdentifierAddition[] }

async function writeStorytellerIdentifiers({
  baseUrl,
  token,
  serverBookUuid,
  additions,
}: {
  baseUrl: string
  token: string
  serverBookUuid: string
  additions: readonly IdentifierAddition[]
}): Promise<IdentifierWriteResult> {
  if (!additions.length) return { status: 'skipped', reason: 'nothing-new' }
  const authorization = `Bearer ${token}`
  async function read(path: string): Promise<unknown> {
    const response = await deviceFetch(storytellerApiUrl(baseUrl, path), {
      headers: { authorization, accept: 'application/json' },
    })
    if (!response.ok) throw httpError(`HTTP ${response.status}`, response.status)
    return response.json()
  }
  try {
    const [book, types] = await Promise.all([read(bookPath(serverBookUuid)), read('/identifiers')])
    const plan = planIdentifierWrite(book, types, additions)
    if (plan.kind === 'skip') return { status: 'skipped', reason: plan.reason }
    const response = await deviceFetch(
      storytellerApiUrl(baseUrl, `${bookPath(serverBookUuid)}/identifiers`),
      {
        method: 'PUT',
        headers: { authorization, 'content-type': 'application/json' },
        body: JSON.stringify({ identifiers: plan.identifiers }),
      },
    )
    if (!response.ok) {
      logger.warn(`[StorytellerIdentifiers] write refused ${response.status} for ${serverBookUuid}`)
      return { status: 'failed', httpStatus: response.status }
    }
    const added = plan.added.map(({ kind, format }) => `${kind}@${format ?? 'book'}`)
    logger.info(`[StorytellerIdentifiers] wrote for ${serverBookUuid}`, { added })
    return { status: 'written', added: plan.added }
  } catch (error) {
    logger.warn(`[StorytellerIdentifiers] write failed for ${serverBookUuid}`, { error: errorText(error) })
    return { status: 'failed', httpStatus: httpStatusOf(error) ?? null }
  }
}

/** Adds the ISBN and ASIN of local copies to the server's book to which they were uploaded. Never rejects. */
export async function sendUploadIdentifiers({
  serverUuid,
  serverBookUuid,
  holders,
}: {
  serverUuid: string
  serverBookUuid: string
  holders: readonly IdentifierHolder[]
}): Promise<void> {
  const additions = uploadIdentifierAdditions(holders)
  if (!additions.length) return
  try {
    const { provider, baseUrl, userPermissions } = await getServer(serverUuid)
    if (provider !== 'storyteller_manual') return
    if (!parseStorytellerPermissions(userPermissions)?.bookUpdate) {
      logger.info('[UploadIdentifiers] skipped: no bookUpdate permission')
      return
    }
    const token = await readServerToken(serverUuid)
    if (!token) return
    const result = await writeStorytellerIdentifiers({ baseUrl, token, serverBookUuid, additions })
    const reason = result.status === 'skipped' && { reason: result.reason }
    logger.info('[UploadIdentifiers] result', { serverBookUuid, status: result.status, ...reason })
  } catch (error) {
    logger.warn('[UploadIdentifiers] failed', { error: errorText(error) })
  }
}
