import { db } from '#app/database/handles.ts'
import type { TableRow, TableRowChange } from '#app/database/schema.ts'

/** Increase it when the matching rules change: every library is then matched again. */
export const BOOK_LINK_MATCHER_VERSION = 11

/** Database triggers increase `version` when anything changes that linking reads. */
export type LinkInputStamp = TableRow<'linkInputStamp'> | null

export const readLinkInputStamp = (): Promise<LinkInputStamp> =>
  db
    .selectFrom('linkInputStamp')
    .selectAll()
    .where('id', '=', 1)
    .executeTakeFirstOrThrow()
    .catch(() => null)

async function updateStamp(change: TableRowChange<'linkInputStamp'>): Promise<void> {
  await db.updateTable('linkInputStamp').set(change).where('id', '=', 1).execute()
}
export const recordLinkPass = (passVersion: number, passMatcher: number) =>
  updateStamp({ passVersion, passMatcher })
export const recordLinkHeal = (healVersion: number) => updateStamp({ healVersion })

export const passIsCurrent = (stamp: LinkInputStamp, matcherVersion: number): boolean =>
  !!stamp && stamp.passVersion === stamp.version && stamp.passMatcher === matcherVersion
export const healIsCurrent = (stamp: LinkInputStamp): boolean =>
  !!stamp && stamp.healVersion === stamp.version
