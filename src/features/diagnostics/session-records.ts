import { bucketOf } from '#app/core/performance/labels.ts'
import type { ReproSessionContext } from '#app/core/reporting/session-context.ts'
import { recordOf } from '#app/lib/json/loose-json.ts'
import type { AppState } from '#app/platform/app-state.ts'

const SAVED_SESSIONS = 3

/** One run of the app, as last saved. */
export type ReproSessionRecord = {
  launchedAt: string
  updatedAt: string
  session?: Partial<ReproSessionContext>
  trail: string[]
  lifecycle?: AppState
}

function isSessionRecord(value: unknown): value is ReproSessionRecord {
  const { launchedAt, updatedAt, trail } = recordOf(value)
  return typeof launchedAt === 'string' && typeof updatedAt === 'string' && Array.isArray(trail)
}

export function parseSessionRecords(text: string): ReproSessionRecord[] {
  try {
    const parsed: unknown = JSON.parse(text)
    return Array.isArray(parsed) ? parsed.filter(isSessionRecord) : []
  } catch {
    return []
  }
}

export const mergeSessionRecords = (
  earlier: ReproSessionRecord[],
  record: ReproSessionRecord,
): ReproSessionRecord[] =>
  [...earlier.filter(({ launchedAt }) => launchedAt !== record.launchedAt), record].slice(-SAVED_SESSIONS)

export const previousSessionSummary = ({ launchedAt, updatedAt, session, trail }: ReproSessionRecord) => ({
  launched_at: launchedAt,
  last_saved_at: updatedAt,
  ...session,
  last_steps: trail.slice(-20),
})

export const endedWhileOpen = (record: ReproSessionRecord): boolean => record.lifecycle === 'active'

export function uncleanExitTags({ session, trail }: ReproSessionRecord): Record<string, string> {
  const memory = session?.memory_peak_mb ?? session?.memory_mb
  return {
    'prev.audio': session?.audio || 'idle',
    'prev.audio_via': session?.audio_via || 'none',
    'prev.downloads': session?.downloads_active ? 'yes' : 'no',
    'prev.memory':
      memory === undefined
        ? 'unknown'
        : bucketOf(
            memory,
            [
              [500, '<500MB'],
              [1000, '500MB-1GB'],
              [2000, '1-2GB'],
            ],
            '>2GB',
          ),
    'prev.screen': session?.screen || 'unknown',
    'prev.last_step': /^\S+ ([a-z.]+)/.exec(trail.at(-1) ?? '')?.[1] ?? 'none',
  }
}

/** Returns the stage of a download in the last breadcrumbs, or null when it wasn't interrupted. */
export function unfinishedDownloadStage(lines: string[], book: string, format: string): string | null {
  for (const line of lines.toReversed()) {
    const [, event, pairs = ''] = /^\S+ download\.(stage|start|end)(?: x\d+)? (.*)$/.exec(line) ?? []
    const data = new URLSearchParams(pairs.replaceAll(' ', '&'))
    if (data.get('book') === book && data.get('format') === format)
      return event === 'stage' ? (data.get('reason') ?? data.get('stage')) : null
  }
  return null
}
