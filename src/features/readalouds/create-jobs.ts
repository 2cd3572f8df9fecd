import { db } from '#app/database/handles.ts'
import type { TableRow, TableRowChange } from '#app/database/schema.ts'
import { randomUUID } from '#app/platform/random.ts'

/**
 * One request to a server to combine an entry's ebook and audiobook. It is kept after a restart, and after its books
 * are deleted.
 */
export type CreateJob = TableRow<'readaloudCreateJob'>
export type CreateJobState = CreateJob['state']

const terminalStates: CreateJobState[] = ['done', 'failed', 'canceled']
export const isTerminal = (state: CreateJobState): boolean => terminalStates.includes(state)

export async function insertCreateJob(
  plan: Pick<
    CreateJob,
    'entryBookUuid' | 'serverUuid' | 'targetServerBookUuid' | 'ebookHolderUuid' | 'audiobookHolderUuid'
  > & { alignAfter: boolean },
): Promise<CreateJob> {
  const now = Date.now()
  const job: CreateJob = {
    ...plan,
    uuid: randomUUID(),
    alignAfter: plan.alignAfter ? 1 : 0,
    state: 'downloading',
    progress: null,
    stage: null,
    queuePosition: null,
    error: null,
    uploadedAt: null,
    processRequestedAt: null,
    paused: 0,
    notified: 0,
    createdAt: now,
    updatedAt: now,
  }
  await db.insertInto('readaloudCreateJob').values(job).execute()
  return job
}

const selectJobs = () => db.selectFrom('readaloudCreateJob').selectAll()

export const getCreateJob = async (uuid: string): Promise<CreateJob | null> =>
  (await selectJobs().where('uuid', '=', uuid).executeTakeFirst()) ?? null

/** A finished job stays active until its notification has been posted. */
export const listActiveCreateJobs = (): Promise<CreateJob[]> =>
  selectJobs()
    .where((where) =>
      where.or([where('state', 'not in', terminalStates), where.and({ state: 'done', notified: 0 })]),
    )
    .execute()

export async function latestCreateJobForEntry(memberUuids: readonly string[]): Promise<CreateJob | null> {
  if (!memberUuids.length) return null
  return (
    (await selectJobs()
      .where('entryBookUuid', 'in', memberUuids)
      .orderBy('createdAt', 'desc')
      .limit(1)
      .executeTakeFirst()) ?? null
  )
}

/** Writes only if the job is unchanged, so that a slow step can't undo a cancellation. Returns whether it wrote. */
export async function updateCreateJobIf(
  was: Partial<Pick<CreateJob, 'state' | 'paused'>>,
  uuid: string,
  change: TableRowChange<'readaloudCreateJob'>,
): Promise<boolean> {
  const { numUpdatedRows } = await db
    .updateTable('readaloudCreateJob')
    .set({ ...change, updatedAt: Date.now() })
    .where('uuid', '=', uuid)
    .where((where) => where.and(was))
    .executeTakeFirst()
  return numUpdatedRows > 0
}

export const updateCreateJob = (
  uuid: string,
  change: TableRowChange<'readaloudCreateJob'>,
): Promise<boolean> => updateCreateJobIf({}, uuid, change)
