import { differenceBy } from 'es-toolkit/array'
import { isEqual } from 'es-toolkit/predicate'
import { normalizeAsin, parseIsbn13 } from '#app/database/books/identifiers.ts'
import { noteServerMetadata, updateToFields } from '#app/database/books/metadata.ts'
import { seriesKey } from '#app/database/books/text.ts'
import { decodeJsonColumn } from '#app/database/json-columns.ts'
import { entryMemberUuidsOf } from '#app/database/links/entry-members.ts'
import type { BookMetadata } from '#app/database/schema.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { comparableText } from '#app/lib/text/comparable-text.ts'
import { keyValues } from '#app/platform/storage/key-value.ts'
import { DEVICE } from '#app/platform/system.ts'
import {
  BASE_FIELDS,
  changeTest,
  EDITABLE_IDENTIFIER_KINDS,
  type FieldValue,
  isEmptyValue,
  joinNames,
  type MetadataDraft,
  type MetadataEditAdapter,
  type MetadataField,
  readField,
  splitNames,
  writeField,
  YEAR_OR_DATE,
} from './draft.ts'
import { buildLocalUpdate } from './local-update.ts'
import { type Failure, failureOf, PartialSaveError } from './save-errors.ts'
import { THIS_DEVICE } from './targets.ts'

/** As the form had it before the edit that the server didn't take. */
type UnsentField = [field: MetadataField, value: FieldValue]
export type EditTargetEntry = {
  name: string
  bookUuid: string
  adapter: MetadataEditAdapter
  original: MetadataDraft | null
  loadError: string | null
  unsent?: UnsentField[] | null
}

const FIELDS = [...BASE_FIELDS, ...EDITABLE_IDENTIFIER_KINDS]

/** Servers take any text as a date or an identifier. One that the device refuses would stop every edit of the book. */
const DEVICE_FORMS: Partial<Record<MetadataField, (text: string) => string | null>> = {
  publicationDate: (text) => (YEAR_OR_DATE.test(text) ? text : null),
  'isbn-13': parseIsbn13,
  asin: normalizeAsin,
}
const deviceForm = (field: MetadataField, value: FieldValue): FieldValue =>
  typeof value === 'string' && DEVICE_FORMS[field] ? (DEVICE_FORMS[field](value) ?? '') : value

/** The device's values, with its gaps filled from the first server that has a value. */
function mergeOriginals(device: MetadataDraft, targets: readonly EditTargetEntry[]): MetadataDraft {
  const merged = structuredClone(device)
  for (const { original, adapter, bookUuid } of targets)
    for (const field of FIELDS)
      if (original && adapter.supports.has(field) && isEmptyValue(readField(merged, field, bookUuid)))
        writeField(merged, field, deviceForm(field, readField(original, field)), bookUuid)
  return merged
}

/**
 * A server's own values, with what the user changed and with its gaps filled. Tags and series that the form didn't show
 * stay: linked copies can have others, and another device may just have added some.
 */
function draftForTarget(
  { adapter, bookUuid }: EditTargetEntry,
  own: MetadataDraft,
  original: MetadataDraft,
  draft: MetadataDraft,
): MetadataDraft {
  const writable = adapter.writes ?? adapter.supports
  const changed = changeTest(original, draft, bookUuid)
  const next = structuredClone(own)
  /** An ISBN or ASIN of one copy isn't filled in. A date that it can't hold would make the server refuse the edit. */
  const fillsGap = (field: MetadataField, value: FieldValue) =>
    isEmptyValue(readField(own, field)) &&
    !isEmptyValue(value) &&
    (field === 'publicationDate' ? adapter.dateShape.test(draft.publicationDate) : !DEVICE_FORMS[field])
  for (const field of FIELDS.filter((one) => writable.has(one))) {
    const value = readField(draft, field, bookUuid)
    if (changed(field) || fillsGap(field, value)) writeField(next, field, value)
  }
  const tagKey = (name: string) => comparableText(name) || name
  const unseenTags = differenceBy(splitNames(own.tags), splitNames(original.tags), tagKey)
  if (writable.has('tags') && changed('tags'))
    next.tags = joinNames([...splitNames(draft.tags), ...unseenTags])
  if (writable.has('series') && changed('series'))
    next.series = [
      ...draft.series,
      ...differenceBy(own.series, original.series, ({ name }) => seriesKey(name) || name),
    ]
  return next
}

/** The fields that a copy's server didn't take. Stored until it does, so that saving again sends them. */
const unsentKey = (bookUuid: string) => `unsentMetadata:${bookUuid}`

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
  const hasUnsent = () => targets.some(({ unsent }) => unsent?.length)

  return {
    ...local,
    providerName: 'All',
    supports,
    notice: `Saves to ${[THIS_DEVICE, ...targets.map(({ name }) => name)].join(', ')}. Each server takes the details it can hold. This ${DEVICE} keeps all of them, through later syncs, until you undo them on ${THIS_DEVICE}.`,
    async load() {
      const loaded = await local.load()
      deviceOriginal = loaded.original
      await Promise.all(
        targets.map(async (target) => {
          target.unsent = decodeJsonColumn(await keyValues.get(unsentKey(target.bookUuid))) as
            | UnsentField[]
            | null
          try {
            target.original = (await target.adapter.load()).original
          } catch (error) {
            target.loadError = syncErrorMessage(error)
          }
        }),
      )
      const original = mergeOriginals(loaded.original, targets)
      return { ...loaded, original, hasUnsent: hasUnsent(), hasDeviceChanges: false }
    },
    async save(original, draft, dispatch, covers) {
      if (isEqual(original, draft) && !covers && !hasUnsent()) return 'nothing'
      const onDevice = deviceOriginal ?? original
      // Before the servers: it throws for a typing mistake, and the page may be closed before they have answered
      await local.save(onDevice, draft, dispatch, covers)
      const saved = [THIS_DEVICE]
      const failures: Failure[] = []
      /** What undoing the edit on the device returns to. */
      const taken = new Map<string, BookMetadata>()
      // One may have been unlinked since the form was opened
      const copies = await entryMemberUuidsOf(bookUuid)
      const edits: (EditTargetEntry & { before: MetadataDraft })[] = []
      for (const target of targets.filter((one) => copies.includes(one.bookUuid))) {
        const before = structuredClone(original)
        for (const [field, value] of target.unsent ?? []) writeField(before, field, value, target.bookUuid)
        const fields = FIELDS.filter(changeTest(before, draft, target.bookUuid))
        const values = fields.map((field) => [field, readField(before, field, target.bookUuid)])
        // Stored before any server is asked, as the app may be closed before all have answered
        await keyValues.set(unsentKey(target.bookUuid), JSON.stringify(values))
        edits.push({ ...target, before })
      }
      for (const target of edits) {
        const { adapter, name, original: own, before } = target
        let isTaken = true
        try {
          if (!own) throw new Error(target.loadError ?? 'not loaded')
          const next = draftForTarget(target, own, before, draft)
          taken.set(target.bookUuid, updateToFields(buildLocalUpdate(own, next)))
          if ((await adapter.save(own, next, dispatch, covers)) === 'saved') saved.push(name)
        } catch (error) {
          // A partial failure means that only the cover was refused
          isTaken = error instanceof PartialSaveError
          if (!isTaken) taken.delete(target.bookUuid)
          failures.push(
            error instanceof PartialSaveError
              ? failureOf(adapter, `${name} (cover)`, error.cause, true)
              : failureOf(adapter, name, error, false),
          )
        }
        if (isTaken) await keyValues.remove(unsentKey(target.bookUuid))
      }
      for (const [copyUuid, values] of taken) await noteServerMetadata(copyUuid, values)
      if (!failures.length) return 'saved'
      const texts = failures.map(({ text }) => text).join('; ')
      throw new PartialSaveError(`Saved on ${saved.join(', ')}. Not saved on ${texts}`, failures)
    },
  }
}
