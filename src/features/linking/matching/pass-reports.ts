import { logger } from '#app/core/logging/logger.ts'
import { reportableError, reportWarning } from '#app/core/reporting/reportable-error.ts'
import { keyValues } from '#app/platform/storage/key-value.ts'
import type { PairVerdict } from './pair-matcher.ts'

export function undoReasonCode(verdict: PairVerdict): string {
  if (verdict.kind === 'reject')
    return verdict.reason
      .toLowerCase()
      .replace(/[^a-z0-9]+/g, '-')
      .replace(/^-|-$/g, '')
      .slice(0, 40)
  return verdict.kind === 'link' ? 'link' : `propose-${verdict.tier}`
}

type Failures = { linkFailures: number; undoFailures: number }
function failedPhase({ linkFailures, undoFailures }: Failures): 'both' | 'link' | 'undo' | null {
  if (linkFailures) return undoFailures ? 'both' : 'link'
  return undoFailures ? 'undo' : null
}

let reportedIncomplete = false
/** Reports once per run of the app that a pass was incomplete. */
export function reportLinkPassIncomplete(
  { firstError, ...failures }: Failures & { firstError: unknown },
  counts: { linked: number; undone: number; pairs: number },
  matcherVersion: number,
): void {
  const phase = failedPhase(failures)
  if (!phase || reportedIncomplete) return
  reportedIncomplete = true
  logger.error(
    '[book-links] automatic pass incomplete',
    reportableError('BookLinkPassIncomplete', firstError, {
      tags: { 'links.phase': phase, 'links.matcher': String(matcherVersion) },
      extra: { ...failures, ...counts },
      fingerprint: ['BookLinkPassIncomplete', phase],
    }),
  )
}

const undoReportKey = 'sentry.bookLinkUndoReportedVersion'
/** Reports once per version of the matcher that a pass removed links. */
export async function reportLinkPassUndid(
  undone: number,
  reasons: Record<string, number>,
  matcherVersion: number,
): Promise<void> {
  if (!undone) return
  try {
    if (Number(await keyValues.get(undoReportKey)) >= matcherVersion) return
    await keyValues.set(undoReportKey, String(matcherVersion))
  } catch {
    // Without this record, the report would be sent after every pass
    return
  }
  reportWarning(
    reportableError('BookLinkPassUndid', 'the pass undid automatic links the rules no longer make', {
      tags: { 'links.matcher': String(matcherVersion) },
      extra: { undone, reasons: { ...reasons } },
      fingerprint: ['BookLinkPassUndid', String(matcherVersion)],
    }),
  )
}
