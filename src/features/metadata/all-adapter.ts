import { difference, differenceBy } from 'es-toolkit/array'
import { pickBy } from 'es-toolkit/object'
import { isEqual } from 'es-toolkit/predicate'
import { normalizeAsin, parseIsbn13 } from '#app/database/books/identifiers.ts'
import { noteServerMetadata, updateToFields } from '#app/database/books/metadata.ts'
import { entryMemberUuidsOf } from '#app/database/links/entry-members.ts'
import { syncErrorMessage } from '#app/lib/error-text.ts'
import { keyValues } from '#app/platform/storage/key-value.ts'
import { DEVICE } from '#app/platform/system.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { hasCovers, type PendingCovers } from './covers.ts'
import {
  BASE_FIELDS,
  changeTest,
  isEmptyValue,
  joinNames,
  type MetadataDraft,
  type MetadataEditAdapter,
  type MetadataField,
  splitNames,
  YEAR_OR_DATE,
} from './draft.ts'
import { buildCopyUpdate, identifierRowOf } from './local-update.ts'
import { type Failure, failureOf, listFailures, PartialSaveError } from './save-errors.ts'
import { THIS_DEVICE } from './targets.ts'

export type EditTargetEntry = {
  name: string
  bookUuid: string
  adapter: MetadataEditAdapter
  original: MetadataDraft | null
  loadError: string | null
}

/** ISBN-13 and ASIN belong to one copy; these belong to the whole entry. */
const SHARED_KINDS = ['audible', 'hardcover-edition-id'] as const

/** Servers take any text as a date or an identifier. One that the device refuses would stop every edit of the book. */
const fitsDevice = (field: (typeof BASE_FIELDS)[number], { publicationDate }: MetadataDraft) =>
  field !== 'publicationDate' || YEAR_OR_DATE.test(publicationDate)

/** The device's values, with its gaps filled from the first server that has a value. */
function mergeOriginals(device: MetadataDraft, targets: readonly EditTargetEntry[]): MetadataDraft {
  const merged = structuredClone(device)
  for (const { original, adapter, bookUuid } of targets) {
    if (!original) continue
    for (const field of BASE_FIELDS)
      if (
        adapter.supports.has(field) &&
        isEmptyValue(merged[field]) &&
        !isEmptyValue(original[field]) &&
        fitsDevice(field, original)
      )
        Object.assign(merged, { [field]: original[field] })
    for (const kind of SHARED_KINDS)
      if (adapter.supports.has(kind) && isEmptyValue(merged.identifiers[kind]))
        merged.identifiers[kind] = original.identifiers[kind]
    const row = identifierRowOf(merged, bookUuid)
    if (!row) continue
    row.isbn13 ||= parseIsbn13(original.identifiers['isbn-13']) ?? ''
    row.asin ||= normalizeAsin(original.identifiers.asin) ?? ''
  }
  return merged
}

/**
 * A server's own values, with what the user changed and with its gaps filled. Tags and series that the form didn't show stay:
 * linked copies can have others, and another device may just have added some.
 */
function draftForTarget(
  { adapter, bookUuid }: EditTargetEntry,
  own: MetadataDraft,
  original: MetadataDraft,
  draft: MetadataDraft,
): MetadataDraft {
  const writable = adapter.writes ?? adapter.supports
  const changed = changeTest(original, draft)
  const next = structuredClone(own)
  for (const field of BASE_FIELDS)
    if (writable.has(field) && (changed(field) || (isEmptyValue(own[field]) && !isEmptyValue(draft[field]))))
      Object.assign(next, { [field]: draft[field] })
  const shown = splitNames(original.tags)
  if (writable.has('tags') && changed('tags'))
    next.tags = joinNames([...splitNames(draft.tags), ...difference(splitNames(own.tags), shown)])
  if (writable.has('series') && changed('series'))
    next.series = [...draft.series, ...differenceBy(own.series, original.series, ({ name }) => name)]
  // A date that the user didn't touch must not make the server refuse the whole edit
  if (!changed('publicationDate') && !adapter.dateShape.test(next.publicationDate))
    next.publicationDate = own.publicationDate
  for (const kind of SHARED_KINDS)
    if (writable.has(kind) && (changed(kind) || isEmptyValue(own.identifiers[kind])))
      next.identifiers[kind] = draft.identifiers[kind]
  const row = identifierRowOf(draft, bookUuid)
  if (row && !isEqual(row, identifierRowOf(original, bookUuid))) {
    if (writable.has('isbn-13')) next.identifiers['isbn-13'] = row.isbn13
    if (writable.has('asin')) next.identifiers.asin = row.asin
  }
  return next
}

/** The identifiers that belong to one copy, with their names in its row. */
const OWN_KINDS = [
  ['isbn13', 'isbn-13'],
  ['asin', 'asin'],
] as const

/** Returns the fields that an edit changes in one copy. */
function changedIn(bookUuid: string, original: MetadataDraft, draft: MetadataDraft): MetadataField[] {
  const [before, after] = [identifierRowOf(original, bookUuid), identifierRowOf(draft, bookUuid)]
  return [
    ...[...BASE_FIELDS, ...SHARED_KINDS].filter(changeTest(original, draft)),
    ...OWN_KINDS.flatMap(([name, kind]) => (before?.[name] === after?.[name] ? [] : kind)),
  ]
}

const unsentKey = (bookUuid: string) => `unsentMetadata:${bookUuid}`
/** Stores the fields that a copy's server didn't take. Kept until it does, so that saving again sends them. */
const keepUnsent = (bookUuid: string, fields: readonly MetadataField[]): Promise<void> =>
  keyValues.set(unsentKey(bookUuid), fields.join())

/** The form's originals: of an unsent field, what the server still has. */
async function withUnsentFields(
  merged: MetadataDraft,
  targets: readonly EditTargetEntry[],
): Promise<MetadataDraft> {
  const original = structuredClone(merged)
  for (const { bookUuid, original: own } of targets) {
    const stored = own ? ((await keyValues.get(unsentKey(bookUuid)))?.split(',') ?? []) : []
    const isUnsent = (field: MetadataField) => stored.includes(field)
    for (const field of BASE_FIELDS.filter(isUnsent)) Object.assign(original, { [field]: own![field] })
    for (const kind of SHARED_KINDS.filter(isUnsent)) original.identifiers[kind] = own!.identifiers[kind]
    const row = identifierRowOf(original, bookUuid)
    for (const [name, kind] of OWN_KINDS) if (row && isUnsent(kind)) row[name] = own!.identifiers[kind]
  }
  return original
}

/** Edits the device and every given server with one form. A server's failure doesn't stop the others. */
export function allAdapter(
  bookUuid: string,
  local: MetadataEditAdapter,
  targets: EditTargetEntry[],
): MetadataEditAdapter {
  const supports = new Set(
    [local, ...targets.map(({ adapter }) => adapter)].flatMap((one) => [...one.supports]),
  )
  supports.delete('isbn-13')
  supports.delete('asin')
  let deviceOriginal: MetadataDraft | undefined

  async function sendCovers(
    to: readonly EditTargetEntry[],
    covers: PendingCovers,
    dispatch: AppDispatch,
    suffix: string,
  ): Promise<Failure[]> {
    const failures: Failure[] = []
    for (const target of to)
      await target.adapter
        .saveCover(covers, dispatch)
        .catch((error: unknown) =>
          failures.push(failureOf(target.adapter, target.name + suffix, error, true)),
        )
    await local.saveCover(covers, dispatch)
    return failures
  }

  return {
    ...local,
    providerName: 'All',
    supports,
    notice: `Saves to ${[THIS_DEVICE, ...targets.map(({ name }) => name)].join(', ')}. Each server takes the details it can hold. This ${DEVICE} keeps all of them, through later syncs, until you undo them on ${THIS_DEVICE}.`,
    coverWithSave: true,
    async load() {
      const loaded = await local.load()
      deviceOriginal = loaded.original
      await Promise.all(
        targets.map(async (target) => {
          try {
            target.original = (await target.adapter.load()).original
          } catch (error) {
            target.loadError = syncErrorMessage(error)
          }
        }),
      )
      const draft = mergeOriginals(loaded.original, targets)
      return { ...loaded, original: await withUnsentFields(draft, targets), draft, hasDeviceChanges: false }
    },
    async save(original, draft, dispatch, picked) {
      const covers = picked && hasCovers(picked) ? picked : undefined
      if (isEqual(original, draft) && !covers) return 'nothing'
      const onDevice = deviceOriginal ?? original
      // Throws for a typing mistake before any server has received a part of the edit
      for (const row of draft.formatIdentifiers ?? []) buildCopyUpdate(onDevice, draft, row.bookUuid)

      const saved = [THIS_DEVICE]
      const taken: EditTargetEntry[] = []
      const failures: Failure[] = []
      // One may have been unlinked since the form was opened
      const copies = await entryMemberUuidsOf(bookUuid)
      const linked = targets.filter((target) => copies.includes(target.bookUuid))
      for (const target of linked) {
        const { adapter, name, original: own } = target
        try {
          if (!own) throw new Error(target.loadError ?? 'not loaded')
          const next = draftForTarget(target, own, original, draft)
          const outcome = await adapter.save(own, next, dispatch, adapter.coverWithSave ? covers : undefined)
          await keyValues.remove(unsentKey(target.bookUuid))
          if (outcome !== 'saved') continue
          saved.push(name)
          taken.push(target)
        } catch (error) {
          await keepUnsent(target.bookUuid, changedIn(target.bookUuid, original, draft))
          failures.push(failureOf(adapter, name, error, false))
        }
      }
      await local.save(onDevice, draft, dispatch)
      for (const { bookUuid: copyUuid, adapter } of taken) {
        const writable = adapter.writes ?? adapter.supports
        const values = updateToFields(buildCopyUpdate(onDevice, draft, copyUuid))
        await noteServerMetadata(
          copyUuid,
          pickBy(values, (_, field) => writable.has(field === 'isbn13' ? 'isbn-13' : field)),
        )
      }
      const coverApart = linked.filter((target) => target.original && !target.adapter.coverWithSave)
      if (covers) failures.push(...(await sendCovers(coverApart, covers, dispatch, ' (cover)')))
      if (!failures.length) return 'saved'
      throw new PartialSaveError(
        `Saved on ${saved.join(', ')}. Not saved on ${listFailures(failures)}`,
        failures,
      )
    },
    async saveCover(covers, dispatch) {
      const failures = await sendCovers(targets, covers, dispatch, '')
      if (failures.length)
        throw new PartialSaveError(`The cover did not save on ${listFailures(failures)}`, failures)
    },
  }
}
